import type { FileKind } from '../../chats/readable-text';

/**
 * Pictures that the browser draws and never runs. An SVG is a document, with scripts, and the others
 * that are missing here it doesn't know.
 */
const PICTURES = /^image\/(?:png|apng|jpe?g|pjpeg|gif|webp|avif|bmp|x-ms-bmp)$/i;
const OTHER_PICTURES = /\.(?:svgz?|hei[cf]|tiff?|psd|dng|cr2|nef)$/i;

/** Whether it is worth trying to show a file in the conversation itself. */
export function canShowInPlace(kind: FileKind, mime = '', fileName = ''): boolean {
  if (kind !== 'image') return true;
  return mime.startsWith('image/') ? PICTURES.test(mime) : !OTHER_PICTURES.test(fileName);
}
