import { giveBack } from '../../platform/give-back';
import { createFileStore } from './file-store';

/** Chromium takes new memory for each buffer that is larger than 960 KB, which costs most of all. */
const PIECE_BYTES = 768 * 1024;

/** So many are worked on while the next ones come in. */
const AT_ONCE = 4;

type Bytes = Uint8Array<ArrayBuffer>;

/** A file on its way through a piece of work. */
export interface PieceLine {
  /** Resolves as soon as more may come. */
  take(bytes: Bytes): Promise<void>;
  /** Puts the rest through, and gives the `tailBytes` that the work doesn't get. */
  end(): Promise<Bytes>;
  /** All that the work has made, with something more behind it. */
  finish(type: string, addition?: Bytes): Promise<Blob>;
}

/** Puts a file through `work` in pieces of one size, and never holds more than a few of them. */
export function createPieceLine(
  work: (piece: Bytes) => Promise<ArrayBuffer>,
  tailBytes = 0,
): PieceLine {
  const store = createFileStore();
  const held = new Uint8Array(PIECE_BYTES + tailBytes);
  const running: Promise<void>[] = [Promise.resolve()];
  let length = 0;

  async function send(bytes: number): Promise<void> {
    // The browser has copied them when the call comes back.
    const result = work(held.subarray(0, bytes));
    held.copyWithin(0, bytes, length);
    length -= bytes;
    const before = running.at(-1);
    const stored = Promise.all([result, before]).then(async ([made]) => {
      await store.add(made);
      giveBack(new Uint8Array(made));
    });
    // Whoever waits for it, or for a later one, hears of the failure.
    stored.catch(() => {});
    running.push(stored);
    if (running.length > AT_ONCE) await running.shift();
  }

  return {
    async take(bytes) {
      for (let taken = 0; taken < bytes.length; ) {
        const part = bytes.subarray(taken, taken + held.length - length);
        held.set(part, length);
        length += part.length;
        taken += part.length;
        if (length === held.length) await send(PIECE_BYTES);
      }
    },
    async end() {
      if (length > tailBytes) await send(length - tailBytes);
      await running.at(-1);
      return held.slice(0, length);
    },
    async finish(type, addition) {
      if (addition) await store.add(addition.buffer);
      return store.finish(type);
    },
  };
}
