import { createBreaks } from '../../platform/breaks';

/** So many pieces may be on their way; more would fill the memory when the other side is slower. */
const MAX_AHEAD = 256;
/** With so few left the next ones are sent. One at a time, each would cost a change of threads. */
const MIN_AHEAD = 128;

/** The other thread: a worker, or in the worker the page. A message port would be far slower. */
export interface OtherThread {
  postMessage(message: unknown): void;
  addEventListener(type: 'message', listener: (event: MessageEvent) => void): void;
}

type Parcel = { piece: string } | { end: true } | { failure: string };
const TAKEN = 'taken';

/** Hands a text over to another thread, piece by piece, and lets this one go on meanwhile. */
export async function sendPieces(
  other: OtherThread,
  pieces: Iterable<string> | AsyncIterable<string>,
  codeOf: (error: unknown) => string = String,
): Promise<void> {
  const takeBreak = createBreaks();
  let ahead = 0;
  let goOn = () => {};
  other.addEventListener('message', ({ data }) => {
    if (data !== TAKEN) return;
    ahead--;
    if (ahead <= MIN_AHEAD) goOn();
  });
  const send = (parcel: Parcel) => other.postMessage(parcel);
  try {
    for await (const piece of pieces) {
      send({ piece });
      ahead++;
      if (ahead >= MAX_AHEAD) {
        await new Promise<void>((resolve) => {
          goOn = resolve;
        });
      }
      await takeBreak();
    }
    send({ end: true });
  } catch (error) {
    send({ failure: codeOf(error) });
  }
}

/** What `sendPieces` sends from now on. Its failure comes as the message of an error. */
export function receivePieces(other: OtherThread): AsyncGenerator<string> {
  const parcels: Parcel[] = [];
  let goOn = () => {};
  other.addEventListener('message', ({ data }: MessageEvent<Parcel>) => {
    parcels.push(data);
    goOn();
  });
  return takeParcels();

  async function* takeParcels(): AsyncGenerator<string> {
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
        other.postMessage(TAKEN);
        yield parcel.piece;
        await takeBreak();
      }
    }
  }
}
