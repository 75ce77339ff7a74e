export const TAILSCALE_LOGIN_HOST = 'login.tailscale.com';

const SEARCHED_LENGTH = 8000;
const ADDRESS_RE = /https:\/\/login\.tailscale\.com\/[^\s"'<>]{1,300}/i;
const LOGIN_PATH_RE = /^\/a\/[a-z0-9]+$/i;

/** The page where a computer joins its owner's network, and no other address that a text may name. */
export function findTailscaleLoginUrl(text: string): string | null {
  const [address = ''] = ADDRESS_RE.exec(text.slice(0, SEARCHED_LENGTH)) ?? [];
  if (!URL.canParse(address)) return null;
  const { pathname } = new URL(address);
  return LOGIN_PATH_RE.test(pathname) ? `https://${TAILSCALE_LOGIN_HOST}${pathname}` : null;
}
