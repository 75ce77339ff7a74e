import { createBreaks } from '../../platform/breaks';

/** So many pieces may be on their way; more would fill the memory when the other side is slower. */
const MAX_AHEAD = 64;
/** With so few left the next ones are sent. One at a time, each would cost a change of threads. */
const MIN_AHEAD = 16;

type Parcel = { piece: string } | { end: true } | { failure: string };

/** Hands a text over to another thread, piece by piece, and lets this one go on meanwhile. */
export async function sendPieces(
  port: MessagePort,
  pieces: Iterable<string> | AsyncIterable<string>,
  codeOf: (error: unknown) => string = String,
): Promise<void> {
  const takeBreak = createBreaks();
  let ahead = 0;
  let goOn = () => {};
  port.onmessage = () => {
    ahead--;
    if (ahead <= MIN_AHEAD) goOn();
  };
  const send = (parcel: Parcel) => port.postMessage(parcel);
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

/** What `sendPieces` sends at the other end. Its failure comes as the message of an error. */
export async function* receivePieces(port: MessagePort): AsyncGenerator<string> {
  const takeBreak = createBreaks();
  const parcels: Parcel[] = [];
  let goOn = () => {};
  port.onmessage = ({ data }: MessageEvent<Parcel>) => {
    parcels.push(data);
    goOn();
  };
  for (;;) {
    const parcel = parcels.shift();
    if (!parcel) {
      await new Promise<void>((resolve) => {
        goOn = resolve;
      });
      continue;
    }
    if ('end' in parcel) return;
    if ('failure' in parcel) throw new Error(parcel.failure);
    port.postMessage(null);
    yield parcel.piece;
    await takeBreak();
  }
}
