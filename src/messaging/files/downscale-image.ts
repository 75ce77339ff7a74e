import { appLog } from '../../platform/log';
import { readPictureFacts } from './picture-facts';

const IMAGE_MAX_SIDE = 1600;
const IMAGE_JPEG_QUALITY = 0.82;

export interface NamedBlob {
  blob: Blob;
  name: string;
  mime: string;
}

/**
 * Makes a photo as small as a screen needs it. The copy stands upright and tells nothing about
 * camera and place. Whatever moves, isn't drawn in pixels or doesn't open stays as it is.
 */
export async function downscaleImage(original: NamedBlob): Promise<NamedBlob> {
  const { blob, name, mime } = original;
  if (!mime.startsWith('image/') || mime === 'image/svg+xml') return original;
  try {
    const { isMoving, hasNotes } = readPictureFacts(new Uint8Array(await blob.arrayBuffer()));
    if (isMoving) return original;
    const smaller = await encode(blob);
    if (smaller.size >= blob.size && !hasNotes) return original;
    return { blob: smaller, name: `${name.replace(/\.[a-z\d]+$/i, '')}.jpg`, mime: smaller.type };
  } catch (error) {
    appLog.warn('upload', 'picture sent as it is', { mime, size: blob.size, error });
    return original;
  }
}

async function encode(blob: Blob): Promise<Blob> {
  const picture = await createImageBitmap(blob);
  try {
    const scale = Math.min(1, IMAGE_MAX_SIDE / Math.max(picture.width, picture.height));
    const width = Math.max(1, Math.round(picture.width * scale));
    const height = Math.max(1, Math.round(picture.height * scale));
    const surface = new OffscreenCanvas(width, height);
    const context = surface.getContext('2d');
    if (!context) throw new Error('no drawing surface');
    // The new format knows no transparency and would show black in its place.
    context.fillStyle = 'white';
    context.fillRect(0, 0, width, height);
    context.imageSmoothingQuality = 'high';
    context.drawImage(picture, 0, 0, width, height);
    return await surface.convertToBlob({ type: 'image/jpeg', quality: IMAGE_JPEG_QUALITY });
  } finally {
    picture.close();
  }
}
