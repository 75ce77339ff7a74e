import type { AesgcmLink, FileKey } from './aesgcm-link';
import { createGcmStream, TAG_BYTES } from './gcm';
import { MediaKeyError } from './media-errors';

const PIECE_BYTES = 1024 * 1024;

/** Opens a sealed file while it comes in, so that neither form of it is ever in memory as a whole. */
export interface Opener {
  take(piece: Uint8Array<ArrayBuffer>): Promise<void>;
  /** The file, once its seal has proved right; fails with a `MediaKeyError`. */
  finish(type: string): Promise<Blob>;
}

export async function createOpener(link: AesgcmLink): Promise<Opener> {
  const first = await createKeyOpener(link);
  if (!link.second) return first;
  const second = await createKeyOpener(link.second);
  return {
    async take(piece) {
      await Promise.all([first.take(piece), second.take(piece)]);
    },
    finish: (type) => first.finish(type).catch(() => second.finish(type)),
  };
}

async function createKeyOpener({ key, iv }: FileKey): Promise<Opener> {
  const gcm = await createGcmStream(key, iv);
  const opened: Blob[] = [];
  // The end is the tag, and nobody knows beforehand where that begins.
  const held = new Uint8Array(PIECE_BYTES + TAG_BYTES);
  let length = 0;

  async function open(bytes: number): Promise<void> {
    opened.push(new Blob([await gcm.decrypt(held.subarray(0, bytes))]));
    held.copyWithin(0, bytes, length);
    length -= bytes;
  }

  return {
    async take(piece) {
      for (let taken = 0; taken < piece.length; ) {
        const part = piece.subarray(taken, taken + held.length - length);
        held.set(part, length);
        length += part.length;
        taken += part.length;
        if (length === held.length) await open(PIECE_BYTES);
      }
    },
    async finish(type) {
      if (length < TAG_BYTES) throw new MediaKeyError();
      await open(length - TAG_BYTES);
      const tag = await gcm.tag();
      if (tag.some((byte, index) => byte !== held[index])) throw new MediaKeyError();
      return new Blob(opened, { type });
    },
  };
}

/** For a file that was never sealed. */
export function createPlainOpener(): Opener {
  const pieces: Blob[] = [];
  return {
    async take(piece) {
      pieces.push(new Blob([piece]));
    },
    finish: async (type) => new Blob(pieces, { type }),
  };
}
