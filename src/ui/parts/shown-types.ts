import type { FileKind } from '../../chats/readable-text';

/**
 * Pictures that the browser draws and never runs. An SVG is a document, with scripts, and the others
 * that are missing here it doesn't know.
 */
const PICTURES = /^image\/(?:png|apng|jpe?g|pjpeg|gif|webp|avif|bmp|x-ms-bmp)$/i;
const OTHER_PICTURES = /\.(?:svgz?|hei[cf]|tiff?|psd|dng|cr2|nef)$/i;
/** What the best phones film. */
const MOST_FILM_DOTS = 7_680 * 4_320;

/** Whether it is worth trying to show a file in the conversation itself. */
export function canShowInPlace(kind: FileKind, mime = '', fileName = ''): boolean {
  if (kind !== 'image') return true;
  return mime.startsWith('image/') ? PICTURES.test(mime) : !OTHER_PICTURES.test(fileName);
}

/**
 * Whether a film has a picture of a sane size, to be asked as soon as its size is known. A few
 * kilobytes can claim to be a film that takes all the memory with its first frame.
 */
export function canDrawFilm(
  { videoWidth, videoHeight }: HTMLVideoElement,
  mostDots = MOST_FILM_DOTS,
): boolean {
  const dots = videoWidth * videoHeight;
  return dots > 0 && dots <= mostDots;
}

/** Chromium can play what Firefox has recorded, but finds no other place in it than the beginning. */
export function cannotSeek({ error }: HTMLMediaElement): boolean {
  return error?.code === MediaError.MEDIA_ERR_NETWORK;
}
