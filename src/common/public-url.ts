const LOCAL_NAME = /(?:^|\.)localhost$|\.local$/;
const IPV4 = /^\d{1,3}(?:\.\d{1,3}){3}$/;
const MAPPED_IPV4 = /^::ffff:(?:(\d.*\..*)|([0-9a-f]{1,4}):([0-9a-f]{1,4}))$/;
/** Everything else leads home, or through a gateway to an IPv4 address. */
const GLOBAL_IPV6 = /^(?!2002:)[23][0-9a-f]{3}:/;

/**
 * Whether others may make this device ask for the address: links in messages must not reach into
 * the home network. Names are judged as written, and not resolved.
 */
export function isPublicHttpUrl(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, username, password, hostname } = new URL(text);
  if (protocol !== 'https:' && protocol !== 'http:') return false;
  if (username !== '' || password !== '') return false;
  const host = hostname
    .replace(/^\[(.*)\]$/, '$1')
    .toLowerCase()
    .replace(/\.$/, '');
  if (host === '' || LOCAL_NAME.test(host)) return false;
  if (host.includes(':')) return !isPrivateIPv6(host);
  return !isPrivateIPv4(host);
}

/**
 * Whether a redirect may be followed. A name can lead into the home network too, but no device there
 * can prove that it bears it.
 */
export function isSafeRedirect(target: string): boolean {
  return /^https:/i.test(target) && isPublicHttpUrl(target);
}

function isPrivateIPv4(host: string): boolean {
  if (!IPV4.test(host)) return false;
  const [first = 0, second = 0] = host.split('.').map(Number);
  if (first === 0 || first === 10 || first === 127 || first >= 224) return true;
  if (first === 100) return second >= 64 && second <= 127;
  if (first === 172) return second >= 16 && second <= 31;
  return (first === 169 && second === 254) || (first === 192 && second === 168);
}

function isPrivateIPv6(host: string): boolean {
  if (!host.startsWith('::ffff:')) return !GLOBAL_IPV6.test(host);
  const [, dotted, high, low] = MAPPED_IPV4.exec(host) ?? [];
  if (dotted) return !IPV4.test(dotted) || isPrivateIPv4(dotted);
  // What isn't an IPv4 address behind this prefix can't be judged.
  if (!high || !low) return true;
  const number = Number.parseInt(high, 16);
  return isPrivateIPv4(`${number >> 8}.${number & 255}.0.0`);
}
