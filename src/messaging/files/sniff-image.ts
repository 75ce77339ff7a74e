type ImageKind = 'tgs' | 'webm' | 'gif' | 'webp' | 'jpeg' | 'png';

export interface ImageSniff {
  mime: string;
  ext: string;
  kind: ImageKind | 'unknown';
}

const HEAD_LENGTH = 32;

const TYPES: Record<ImageKind, { mime: string; ext: string }> = {
  tgs: { mime: 'application/x-tgsticker', ext: 'tgs' },
  webm: { mime: 'video/webm', ext: 'webm' },
  gif: { mime: 'image/gif', ext: 'gif' },
  webp: { mime: 'image/webp', ext: 'webp' },
  jpeg: { mime: 'image/jpeg', ext: 'jpg' },
  png: { mime: 'image/png', ext: 'png' },
};

/** First bytes, and how many a file of that type has at least. */
const SIGNATURES: { kind: ImageKind; bytes: number[]; minLength: number }[] = [
  { kind: 'tgs', bytes: [0x1f, 0x8b], minLength: 2 },
  { kind: 'webm', bytes: [0x1a, 0x45, 0xdf, 0xa3], minLength: 4 },
  { kind: 'gif', bytes: [0x47, 0x49, 0x46, 0x38], minLength: 6 },
  { kind: 'webp', bytes: [0x52, 0x49, 0x46, 0x46], minLength: 12 },
  { kind: 'jpeg', bytes: [0xff, 0xd8, 0xff], minLength: 3 },
  { kind: 'png', bytes: [0x89, 0x50, 0x4e, 0x47], minLength: 8 },
];
const WEBP_MARK = [0x57, 0x45, 0x42, 0x50];
const WEBP_MARK_AT = 8;

/** Words in a MIME type that name the kind, in the order in which they count. */
const MIME_WORDS: [word: string, kind: ImageKind][] = [
  ['webm', 'webm'],
  ['gif', 'gif'],
  ['png', 'png'],
  ['jpeg', 'jpeg'],
  ['jpg', 'jpeg'],
  ['webp', 'webp'],
  ['tgsticker', 'tgs'],
  ['tgs', 'tgs'],
];

/** Tells a sticker's type by its first bytes, because collections name their files as they like. */
export async function sniffImageKind(blob: Blob, mimeType?: string): Promise<ImageSniff> {
  const head = new Uint8Array(await blob.slice(0, HEAD_LENGTH).arrayBuffer());
  const signed = SIGNATURES.find(
    ({ kind, bytes, minLength }) =>
      head.length >= minLength &&
      startsWith(head, bytes) &&
      (kind !== 'webp' || startsWith(head.subarray(WEBP_MARK_AT), WEBP_MARK)),
  );
  if (signed) return { ...TYPES[signed.kind], kind: signed.kind };

  const mime = (mimeType || blob.type).toLowerCase();
  const named = MIME_WORDS.find(([word]) => mime.includes(word));
  if (named) return { ...TYPES[named[1]], kind: named[1] };
  return { mime: mime || TYPES.webp.mime, ext: TYPES.webp.ext, kind: 'unknown' };
}

function startsWith(bytes: Uint8Array, start: number[]): boolean {
  return start.every((byte, index) => bytes[index] === byte);
}
