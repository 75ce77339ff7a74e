import { harmlessType } from '../../platform/blob-type';
import { readPictureFacts } from '../files/picture-facts';
import { sniffImageKind } from '../files/sniff-image';

/** Of a still picture, which is made smaller, and of what stays as it is. */
const MOST_BYTES = { still: 64 * 1024 * 1024, moving: 8 * 1024 * 1024 };
/** A few kilobytes can claim to be a film that takes all the memory as soon as it plays. */
export const MOST_MOVING_DOTS = 2_048 ** 2;
const MOST_DOTS = { still: 120_000_000, moving: MOST_MOVING_DOTS };
/** As large as a sticker is shown on the sharpest screens. */
const SIDE = 512;
const QUALITY = 0.9;
const LOAD_LIMIT_MS = 30_000;

/** In a form that every device shows. */
const USUAL_KINDS = new Set(['png', 'webp', 'jpeg']);

export interface PreparedSticker {
  /** Its type is what its bytes say. */
  blob: Blob;
  ext: string;
}

/**
 * A picture or short film in the form in which it is kept and sent as a sticker; null for what can't
 * be one. A photo becomes small, and forgets where it was taken.
 */
export async function prepareSticker(
  file: Blob,
  mime = file.type,
): Promise<PreparedSticker | null> {
  if (file.size === 0 || file.size > MOST_BYTES.still) return null;
  const { kind, mime: type, ext } = await sniffImageKind(file, mime);
  if (kind === 'tgs') return null;
  const blob = file.slice(0, file.size, harmlessType(type));
  const isFilm = kind === 'webm';
  const bytes = new Uint8Array(isFilm ? [] : await blob.arrayBuffer());
  const { isMoving, hasNotes } = readPictureFacts(bytes);
  const limit = isFilm || isMoving ? 'moving' : 'still';
  if (file.size > MOST_BYTES[limit]) return null;

  const url = URL.createObjectURL(blob);
  try {
    if (isFilm) {
      const { width, height } = await measureFilm(url);
      return isSane(width, height, MOST_DOTS.moving) ? { blob, ext } : null;
    }
    const picture = await loadPicture(url);
    const { naturalWidth: width, naturalHeight: height } = picture;
    if (!isSane(width, height, MOST_DOTS[limit])) return null;
    const isSmall = width <= SIDE && height <= SIDE && !hasNotes && USUAL_KINDS.has(kind);
    if (isMoving || isSmall) return { blob, ext };
    const small = await shrink(picture);
    // Safari writes PNG instead.
    return { blob: small, ext: small.type === 'image/webp' ? 'webp' : 'png' };
  } catch {
    return null;
  } finally {
    URL.revokeObjectURL(url);
  }
}

function isSane(width: number, height: number, mostDots: number): boolean {
  return width > 0 && height > 0 && width * height <= mostDots;
}

async function loadPicture(url: string): Promise<HTMLImageElement> {
  const picture = new Image();
  const loaded = nextOf(picture, 'load');
  picture.src = url;
  await loaded;
  return picture;
}

async function measureFilm(url: string) {
  const film = document.createElement('video');
  const known = nextOf(film, 'loadedmetadata');
  film.preload = 'metadata';
  film.src = url;
  try {
    await known;
    return { width: film.videoWidth, height: film.videoHeight };
  } finally {
    // A page may have only so many players.
    film.removeAttribute('src');
    film.load();
  }
}

function nextOf(element: HTMLElement, event: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const fail = () => reject(new Error('not readable'));
    const timer = setTimeout(fail, LOAD_LIMIT_MS);
    element.addEventListener('error', fail, { once: true });
    element.addEventListener(event, () => resolve(clearTimeout(timer)), { once: true });
  });
}

async function shrink(picture: HTMLImageElement): Promise<Blob> {
  const { naturalWidth, naturalHeight } = picture;
  const scale = Math.min(1, SIDE / Math.max(naturalWidth, naturalHeight));
  const width = Math.max(1, Math.round(naturalWidth * scale));
  const height = Math.max(1, Math.round(naturalHeight * scale));
  const surface = new OffscreenCanvas(width, height);
  const context = surface.getContext('2d');
  if (!context) throw new Error('no drawing surface');
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, 0, 0, width, height);
  return surface.convertToBlob({ type: 'image/webp', quality: QUALITY });
}
