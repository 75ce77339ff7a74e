import type { AesgcmLink, FileKey } from './aesgcm-link';
import { createGcmStream, type GcmKeys, importGcmKeys, TAG_BYTES } from './gcm';
import { MediaKeyError } from './media-errors';
import { createPieceLine, type PieceLine } from './pieces';

/** Opens a file while it comes in, so that neither form of it is ever in memory as a whole. */
export interface Opener extends Pick<PieceLine, 'take'> {
  /** The file, once its seal has proved right; fails with a `MediaKeyError`. */
  finish(type: string): Promise<Blob>;
}

export async function createOpener(link: AesgcmLink): Promise<Opener> {
  const first = await createKeyOpener(link);
  if (!link.second) return first;
  const second = await createKeyOpener(link.second);
  return {
    async take(bytes) {
      await Promise.all([first.take(bytes), second.take(bytes)]);
    },
    finish: (type) => first.finish(type).catch(() => second.finish(type)),
  };
}

/** For a file that was never sealed. */
export function createPlainOpener(): Opener {
  const { take, end, finish } = createPieceLine(async (piece) => piece.slice().buffer);
  return {
    take,
    async finish(type) {
      await end();
      return finish(type);
    },
  };
}

async function createKeyOpener({ key, iv }: FileKey): Promise<Opener> {
  return createGcmOpener(await importGcmKeys(key), iv);
}

export async function createGcmOpener(keys: GcmKeys, iv: FileKey['iv']): Promise<Opener> {
  const gcm = await createGcmStream(keys, iv);
  // Nobody knows beforehand where the tag begins.
  const { take, end, finish } = createPieceLine(gcm.decrypt, TAG_BYTES);
  return {
    take,
    async finish(type) {
      const sentTag = await end();
      const tag = await gcm.tag();
      if (tag.some((byte, index) => byte !== sentTag[index])) throw new MediaKeyError();
      return finish(type);
    },
  };
}
