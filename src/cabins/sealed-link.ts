/** Of a song or a film. */
export const LONGEST_LINK = 2048;
const SEALED_KEY = /^#[\da-f]{88}$/i;

/** Whether a link leads to a sealed file and opens it. */
export function isSealedLink(url: string): boolean {
  // Browsers before Chromium 130 find no host in an address of this kind.
  const address = url.replace(/^aesgcm:/i, 'https:');
  if (address === url || !URL.canParse(address)) return false;
  const { username, password, hash } = new URL(address);
  return username === '' && password === '' && SEALED_KEY.test(hash);
}
