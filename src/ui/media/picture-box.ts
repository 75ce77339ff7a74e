import type { MediaSize } from '../../chats/types';

const LARGEST: MediaSize = { width: 380, height: 440 };
const SMALLEST: MediaSize = { width: 132, height: 76 };
/** Until anybody knows better, a picture is taken for a photo. */
const PHOTO: MediaSize = { width: 320, height: 240 };
/** Small pictures are drawn larger, but not until they blur. */
const MOST_ENLARGED = 2;

/** The place that a picture or film takes in the conversation, in CSS pixels. */
export interface PictureBox extends MediaSize {
  /** The picture fills its box; a very small one stands in its middle. */
  isFilled: boolean;
}

/** Long before its file is loaded a picture has the box that it will need. */
export function pictureBox(size: MediaSize | undefined): PictureBox {
  if (!size || !(size.width > 0 && size.height > 0)) return { ...PHOTO, isFilled: true };
  const scale = Math.min(LARGEST.width / size.width, LARGEST.height / size.height, MOST_ENLARGED);
  const [width, height] = [size.width * scale, size.height * scale];
  return {
    width: Math.round(Math.max(width, SMALLEST.width)),
    height: Math.round(Math.max(height, SMALLEST.height)),
    isFilled: scale < MOST_ENLARGED,
  };
}
