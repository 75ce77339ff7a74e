const EXTERNAL_SCHEMES = new Set(['https:', 'http:', 'tg:', 'mailto:']);
const LONGEST_URL = 4096;

/** Whether a link of the page may be handed to the system. */
export function isOpenableExternalUrl(text: string): boolean {
  if (text.length > LONGEST_URL || !URL.canParse(text)) return false;
  const { protocol, hostname } = new URL(text);
  if (!EXTERNAL_SCHEMES.has(protocol)) return false;
  return hostname !== '' || !protocol.startsWith('http');
}

/** The same page, whatever stands behind "?" and "#". */
export function isSamePage(url: string, page: string): boolean {
  return URL.canParse(url) && URL.canParse(page) && pageOf(url) === pageOf(page);
}

function pageOf(url: string): string {
  const { protocol, host, pathname } = new URL(url);
  return `${protocol}//${host}${pathname}`;
}
