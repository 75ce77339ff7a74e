import { withoutAddresses } from '../../platform/blob-type';
import { fetchMedia } from './fetch-media';

const ENOUGH_BYTES = 16;

/**
 * Whether a player that is given this link asks no other server than the one behind it. False while
 * that can't be known.
 */
export async function staysOnItsServer(url: string, life: AbortSignal): Promise<boolean> {
  const enough = new AbortController();
  let beginning = new Blob();
  const options = {
    signal: AbortSignal.any([life, enough.signal]),
    maxBytes: Number.MAX_SAFE_INTEGER,
    onPiece(piece: Uint8Array<ArrayBuffer>) {
      beginning = new Blob([beginning, piece.slice(0, ENOUGH_BYTES)]);
      if (beginning.size >= ENOUGH_BYTES) enough.abort();
    },
  };
  await fetchMedia(url, (fetchWith) => fetchWith(options)).catch(() => {});
  return (await withoutAddresses(beginning)).size > 0;
}
