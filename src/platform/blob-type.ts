const ANY_TYPE = 'application/octet-stream';
/** What browsers only ever show or play. An SVG is a document, and may bring scripts. */
const HARMLESS = /^(?:image|audio|video)\/(?!svg)[\w.+-]+(?:;|$)/i;

const LIST_OF_ADDRESSES = '#EXTM3U';

const TYPES_BY_EXTENSION: [extension: RegExp, type: string][] = [
  [/\.png$/, 'image/png'],
  [/\.jpe?g$/, 'image/jpeg'],
  [/\.gif$/, 'image/gif'],
  [/\.webp$/, 'image/webp'],
  [/\.webm$/, 'video/webm'],
  [/\.mp4$/, 'video/mp4'],
  [/\.ogg$/, 'audio/ogg'],
  [/\.mp3$/, 'audio/mpeg'],
];

/**
 * The type under which the page may hold a file of somebody else. Opened in a window, a page or
 * script would run as part of this client, beside its keys.
 */
export function harmlessType(mime: string | undefined): string {
  return mime && HARMLESS.test(mime) ? mime : ANY_TYPE;
}

/**
 * The file as a player may have it. Browsers also play lists of addresses, whatever type these claim to
 * be of, and ask every server that stands there: a stranger's, or a device at home.
 */
export async function withoutAddresses(file: Blob): Promise<Blob> {
  return (await file.slice(0, LIST_OF_ADDRESSES.length).text()) === LIST_OF_ADDRESSES
    ? new Blob()
    : file;
}

export function mimeFromUrl(url: string): string | undefined {
  const path = url.toLowerCase().split('?')[0] ?? '';
  return TYPES_BY_EXTENSION.find(([extension]) => extension.test(path))?.[1];
}
