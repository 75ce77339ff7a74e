import { isRecord } from '../../common/record';
import { readUtf8 } from './utf8';

/** Long enough to be read fast, and short enough for the page not to notice. */
const PIECE_BYTES = 1 << 16;
/** One item is never longer, nor are its fields nested so deeply. */
const MAX_PIECE_BYTES = 2 ** 26;
const MAX_DEPTH = 32;

const [QUOTE, BACKSLASH, COMMA] = [0x22, 0x5c, 0x2c];
const [OPEN_LIST, CLOSE_LIST, OPEN_RECORD, CLOSE_RECORD] = [0x5b, 0x5d, 0x7b, 0x7d];

/** Where in a JSON text the scan has come to. */
interface Place {
  level: number;
  isText: boolean;
  /** The chunk has ended between a backslash and what it belongs to. */
  isEscaped: boolean;
}

/**
 * Cuts a JSON text that is too long to be read at once, after commas that stand `depth` brackets
 * deep. With depth 0 it stays whole. Each piece is good until the next one is asked for.
 */
export async function* cutJson(
  chunks: AsyncIterable<Uint8Array>,
  depth: number,
): AsyncGenerator<Uint8Array> {
  const place: Place = { level: 0, isText: false, isEscaped: false };
  let piece = new Uint8Array(2 * PIECE_BYTES);
  let length = 0;
  for await (const chunk of chunks) {
    let start = 0;
    while (start < chunk.length) {
      const end = findCut(chunk, start, start + PIECE_BYTES - length, depth, place);
      const needed = length + end - start;
      if (needed > MAX_PIECE_BYTES) throw new Error('one item is too long');
      if (needed > piece.length) piece = enlarged(piece, 2 * needed);
      piece.set(chunk.subarray(start, end), length);
      length = needed;
      start = end;
      const isBetweenItems = !place.isText && place.level === depth && chunk[end - 1] === COMMA;
      if (length < PIECE_BYTES || !isBetweenItems) continue;
      yield piece.subarray(0, length);
      length = 0;
    }
  }
  yield piece.subarray(0, length);
}

/**
 * Reads such pieces. Each becomes a document of the same shape as the whole, with some of the items
 * of the lists that stand `depth` brackets deep; a list can go on in the next one.
 */
export async function* readJson(
  pieces: AsyncIterable<Uint8Array>,
  depth: number,
): AsyncGenerator<unknown> {
  const closing = `]${'}'.repeat(Math.max(0, depth - 1))}`;
  let opening = '';
  let isWhole = false;
  for await (const piece of pieces) {
    isWhole = piece.at(-1) !== COMMA;
    const text = readUtf8(isWhole ? piece : piece.subarray(0, -1));
    const document = JSON.parse(isWhole ? opening + text : opening + text + closing);
    if (!isWhole) opening = openingOf(document, depth);
    yield document;
  }
  if (!isWhole) throw new Error('the end is missing');
}

/** The place behind the next fitting comma from `earliest` on, else the chunk's end. */
function findCut(
  chunk: Uint8Array,
  from: number,
  earliest: number,
  depth: number,
  place: Place,
): number {
  // This goes through every byte of a history, and local variables are far faster.
  let { level, isText, isEscaped } = place;
  const { length } = chunk;
  let at = from;
  while (at < length) {
    const byte = chunk[at++];
    if (isText) {
      if (isEscaped) isEscaped = false;
      else if (byte === QUOTE) isText = false;
      else if (byte === BACKSLASH) isEscaped = true;
    } else if (byte === QUOTE) isText = true;
    else if (byte === COMMA) {
      if (level === depth && at >= earliest) break;
    } else if (byte === OPEN_LIST || byte === OPEN_RECORD) {
      if (++level > MAX_DEPTH) throw new Error('nested too deeply');
    } else if (byte === CLOSE_LIST || byte === CLOSE_RECORD) level--;
  }
  Object.assign(place, { level, isText, isEscaped });
  return at;
}

/** The brackets and names that lead to the list in which the document ends. */
function openingOf(document: unknown, depth: number): string {
  let opening = '';
  let value = document;
  for (let level = 1; level < depth; level++) {
    const last = isRecord(value) ? Object.entries(value).at(-1) : undefined;
    if (!last) throw new Error('not the expected shape');
    opening += `{${JSON.stringify(last[0])}:`;
    value = last[1];
  }
  return `${opening}[`;
}

function enlarged(bytes: Uint8Array, length: number): Uint8Array<ArrayBuffer> {
  const larger = new Uint8Array(length);
  larger.set(bytes);
  return larger;
}
