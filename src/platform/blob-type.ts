const ANY_TYPE = 'application/octet-stream';
/** What browsers only ever show or play. An SVG is a document, and may bring scripts. */
const HARMLESS = /^(?:image|audio|video)\/(?!svg)[\w.+-]+(?:;|$)/i;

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

export function mimeFromUrl(url: string): string | undefined {
  const path = url.toLowerCase().split('?')[0] ?? '';
  return TYPES_BY_EXTENSION.find(([extension]) => extension.test(path))?.[1];
}
