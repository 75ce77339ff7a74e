import { createBreaks } from '../../common/breaks';

/** So many pieces may be on their way; more would fill the memory when the other side is slower. */
const MAX_AHEAD = 16;
/** With so many back the next ones are sent. One at a time, each would cost a change of threads. */
const MIN_BACK = 8;
/** No character takes more in UTF-8. */
const MAX_BYTES_OF_UNIT = 3;

/** The other thread: a worker, or in the worker the page. A message port would be far slower. */
export interface OtherThread {
  postMessage(message: unknown, options?: { transfer: Transferable[] }): void;
  addEventListener(type: 'message', listener: (event: MessageEvent) => void): void;
}

type Bytes = Uint8Array<ArrayBuffer>;
type Parcel = { piece: Bytes } | { end: true } | { failure: string };

/** The buffer of a piece that was read, to be filled again. */
interface Empty {
  empty: ArrayBuffer;
}

/**
 * Hands a text over to another thread, piece by piece, and lets this one go on meanwhile. It travels
 * as bytes in a few buffers that go back and forth: strings would be copied on both sides, and new
 * memory for each piece costs more than all that is done with it.
 */
export async function sendPieces(
  other: OtherThread,
  pieces: Iterable<string | Uint8Array> | AsyncIterable<string | Uint8Array>,
  codeOf: (error: unknown) => string = String,
): Promise<void> {
  const takeBreak = createBreaks();
  const buffers = Array.from({ length: MAX_AHEAD }, () => new ArrayBuffer(0));
  let goOn = () => {};
  other.addEventListener('message', ({ data }: MessageEvent<Partial<Empty>>) => {
    if (!data.empty) return;
    buffers.push(data.empty);
    if (buffers.length >= MIN_BACK) goOn();
  });
  const send = (parcel: Parcel, transfer: Transferable[] = []) =>
    other.postMessage(parcel, { transfer });
  try {
    for await (const content of pieces) {
      if (buffers.length === 0) {
        await new Promise<void>((resolve) => {
          goOn = resolve;
        });
      }
      const piece = fill(buffers.pop(), content);
      send({ piece }, [piece.buffer]);
      await takeBreak();
    }
    send({ end: true });
  } catch (error) {
    send({ failure: codeOf(error) });
  }
}

/**
 * What `sendPieces` sends from now on, each piece only until the next one is asked for. Its failure
 * comes as the message of an error.
 */
export function receivePieces(other: OtherThread): AsyncGenerator<Bytes> {
  const parcels: Parcel[] = [];
  let goOn = () => {};
  other.addEventListener('message', ({ data }: MessageEvent<Parcel>) => {
    parcels.push(data);
    goOn();
  });
  return takeParcels();

  async function* takeParcels(): AsyncGenerator<Bytes> {
    const takeBreak = createBreaks();
    for (;;) {
      const parcel = parcels.shift();
      if (!parcel) {
        await new Promise<void>((resolve) => {
          goOn = resolve;
        });
      } else if ('end' in parcel) {
        return;
      } else if ('failure' in parcel) {
        throw new Error(parcel.failure);
      } else {
        yield parcel.piece;
        const empty = parcel.piece.buffer;
        other.postMessage({ empty } satisfies Empty, { transfer: [empty] });
        await takeBreak();
      }
    }
  }
}

const encoder = new TextEncoder();

function fill(buffer: ArrayBuffer | undefined, content: string | Uint8Array): Bytes {
  const isText = typeof content === 'string';
  const needed = isText ? content.length * MAX_BYTES_OF_UNIT : content.length;
  const isLarge = buffer !== undefined && buffer.byteLength >= needed;
  const bytes = isLarge ? new Uint8Array(buffer) : new Uint8Array(needed);
  if (isText) return bytes.subarray(0, encoder.encodeInto(content, bytes).written);
  bytes.set(content);
  return bytes.subarray(0, needed);
}
