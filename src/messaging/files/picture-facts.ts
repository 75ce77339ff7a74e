interface PictureFacts {
  /** It has several frames, of which an encoder of still pictures would keep the first. */
  isMoving: boolean;
  /** It may tell more than it shows, such as where it was taken. */
  hasNotes: boolean;
}

const STILL: PictureFacts = { isMoving: false, hasNotes: false };

/** What the bytes of a picture say about it, whatever its name and type claim. */
export function readPictureFacts(bytes: Uint8Array): PictureFacts {
  if (hasText(bytes, 0, 'GIF8')) return { isMoving: true, hasNotes: false };
  if (hasText(bytes, 1, 'PNG')) return readPng(bytes);
  if (hasText(bytes, 8, 'WEBP')) return readWebp(bytes);
  if (bytes[0] === 0xff && bytes[1] === 0xd8) return { ...STILL, hasNotes: hasJpegNotes(bytes) };
  return { isMoving: hasText(bytes, 4, 'ftypavis'), hasNotes: true };
}

/** Chunks of a length, a name, that many bytes and a checksum. */
function readPng(bytes: Uint8Array): PictureFacts {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const facts = { ...STILL };
  for (let at = 8; at + 8 <= bytes.length; at += 12 + view.getUint32(at)) {
    if (hasText(bytes, at + 4, 'acTL')) facts.isMoving = true;
    if (hasText(bytes, at + 4, 'eXIf') || hasText(bytes, at + 4, 'iTXt')) facts.hasNotes = true;
  }
  return facts;
}

/** Only the extended form, whose first chunk says what else there is, has more than one picture. */
function readWebp(bytes: Uint8Array): PictureFacts {
  const flags = hasText(bytes, 12, 'VP8X') ? (bytes[20] ?? 0) : 0;
  return { isMoving: (flags & 0x02) !== 0, hasNotes: (flags & 0x0c) !== 0 };
}

/** Segments of a mark, a length and the rest of that many bytes, up to the picture itself. */
function hasJpegNotes(bytes: Uint8Array): boolean {
  for (let at = 2; at + 4 <= bytes.length && bytes[at] === 0xff; ) {
    const mark = bytes[at + 1];
    if (mark === 0xe1) return true;
    if (mark === 0xda) return false;
    at += 2 + (bytes[at + 2] ?? 0) * 256 + (bytes[at + 3] ?? 0);
  }
  return false;
}

function hasText(bytes: Uint8Array, at: number, text: string): boolean {
  return [...text].every((letter, index) => bytes[at + index] === letter.charCodeAt(0));
}
