import { FetchFileError, type FetchFileOptions } from './fetched-file';

/** What a page can hold in one piece. */
const MOST_BYTES = 2 ** 31 - 1;
const FIRST_CAPACITY = 1 << 20;

/** What the sender says of the pieces, and that may be wrong. */
interface Announcement {
  size?: number;
  /** 206: they begin where the caller wants them to. */
  status?: number;
}

/** Joins pieces into one buffer without holding them beside it, or hands them on. */
export async function collectBytes(
  pieces: AsyncIterable<Uint8Array<ArrayBuffer>> | Iterable<Uint8Array<ArrayBuffer>>,
  { size, status }: Announcement,
  { start = 0, maxBytes = MOST_BYTES, onProgress, onPiece }: FetchFileOptions = {},
): Promise<ArrayBuffer> {
  const tooLarge = () => new FetchFileError('too-large', 'response too large');
  let received = status === 206 ? start : 0;
  const total = size && received + size;
  if (total && total > maxBytes) throw tooLarge();
  const collector = onPiece ? null : createCollector(total);
  for await (const piece of pieces) {
    received += piece.length;
    if (received > maxBytes) throw tooLarge();
    collector?.add(piece, received);
    // A server that knows no other way begins anew.
    const fresh = Math.max(0, Math.min(piece.length, received - start));
    if (fresh > 0) await onPiece?.(piece.subarray(piece.length - fresh));
    onProgress?.(received, total);
  }
  return collector?.finish(received) ?? new ArrayBuffer();
}

function createCollector(total: number | undefined) {
  let bytes = new Uint8Array(total || FIRST_CAPACITY);
  return {
    add(piece: Uint8Array, newLength: number): void {
      if (newLength > bytes.length) {
        const capacity = Math.max(newLength, bytes.length * 2);
        bytes = new Uint8Array(bytes.buffer.transfer(capacity));
      }
      bytes.set(piece, newLength - piece.length);
    },
    finish: (length: number): ArrayBuffer =>
      length === bytes.length ? bytes.buffer : bytes.buffer.transfer(length),
  };
}
