import { tagLength } from './tags';

/**
 * Where the frames of an MP3 file lie. Browsers guess: they find a place in such a file by seconds
 * wrong, and may think that an hour takes two.
 */
export interface Mp3Frames {
  /** Of one frame. */
  readonly durationS: number;
  readonly offsets: readonly number[];
  /** Nothing else in the file can hold much sound. */
  readonly isWhole: boolean;
}

const RATES = [44_100, 48_000, 32_000];
const KILOBITS = {
  full: [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
  low: [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
};
const HEADER = 4;
const PIECE_BYTES = 1024 * 1024;
/** Such as tags, and their pictures. Full of silence, so much would play for a minute. */
const MOST_FOREIGN_BYTES = 256 * 1024;
/** Other files may look like a frame or two. */
const ENOUGH_FRAMES = 4;
/** The first frame may only tell of the others. */
const CONTENTS = /Xing|Info|VBRI/;

interface Frame {
  bytes: number;
  durationS: number;
  /** The same in all frames of a file. */
  kind: number;
}

/** null for a file of another kind. */
export async function readMp3Frames(file: Blob): Promise<Mp3Frames | null> {
  const start = await tagLength(file);
  const offsets: number[] = [];
  let first: Frame | null = null;
  let piece = new Uint8Array();
  let pieceAt = 0;
  let foreignBytes = 0;
  for (let at = start; at + HEADER <= file.size; ) {
    if (at + HEADER > pieceAt + piece.length) {
      piece = new Uint8Array(await file.slice(at, at + PIECE_BYTES).arrayBuffer());
      pieceAt = at;
    }
    const frame = frameAt(piece, at - pieceAt);
    if (frame && (!first || frame.kind === first.kind)) {
      first ??= frame;
      offsets.push(at);
      at += frame.bytes;
    } else if (offsets.length < ENOUGH_FRAMES) {
      return null;
    } else {
      // Joined files have tags in their middle.
      at += 1;
      foreignBytes += 1;
    }
  }
  if (!first || offsets.length < ENOUGH_FRAMES) return null;
  const head = await file.slice(start, start + 64).text();
  return {
    durationS: first.durationS,
    offsets: CONTENTS.test(head) ? offsets.slice(1) : offsets,
    isWhole: foreignBytes <= MOST_FOREIGN_BYTES,
  };
}

function frameAt(bytes: Uint8Array, at: number): Frame | null {
  // Asked for each byte of what lies between frames.
  if (bytes[at] !== 0xff) return null;
  const kind = bytes[at + 1] ?? 0;
  const rates = bytes[at + 2] ?? 0;
  const version = (kind >> 3) & 3;
  const isLayer3 = ((kind >> 1) & 3) === 1;
  const rate = RATES[(rates >> 2) & 3];
  const isFull = version === 3;
  const kilobits = KILOBITS[isFull ? 'full' : 'low'][rates >> 4];
  if (kind < 0xe0 || version === 1 || !isLayer3 || !rate || !kilobits) return null;
  const hertz = rate / (isFull ? 1 : version === 2 ? 2 : 4);
  const samples = isFull ? 1152 : 576;
  return {
    bytes: Math.floor((samples * kilobits * 125) / hertz) + ((rates >> 1) & 1),
    durationS: samples / hertz,
    kind: (kind & 0xfe) * 4 + ((rates >> 2) & 3),
  };
}
