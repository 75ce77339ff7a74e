import { piecesOf } from '../files/stream-pieces';

/** What is unpacked at once. A hostile file grows a thousandfold. */
const PACKED_PIECE_BYTES = 1 << 16;

type Bytes = Uint8Array<ArrayBuffer>;

/** Compresses a text of any length that comes piece by piece. */
export function gzip(pieces: AsyncIterable<Bytes>): ReadableStream<Bytes> {
  const { readable, writable } = new CompressionStream('gzip');
  void writeAll(pieces, writable.getWriter());
  return readable;
}

/** Fails as soon as more than `maxBytes` come out. */
export async function* gunzip(
  packed: AsyncIterable<Bytes> | Iterable<Bytes>,
  maxBytes: number,
): AsyncGenerator<Uint8Array> {
  const pieces = cut(packed);
  const source = new ReadableStream<Bytes>({
    async pull(controller) {
      const { value, done } = await pieces.next();
      if (done) controller.close();
      else controller.enqueue(value);
    },
  });
  let size = 0;
  for await (const bytes of piecesOf(source.pipeThrough(new DecompressionStream('gzip')))) {
    size += bytes.length;
    if (size > maxBytes) throw new Error('more than expected in a compressed file');
    yield bytes;
  }
}

async function writeAll(
  pieces: AsyncIterable<Bytes>,
  writer: WritableStreamDefaultWriter<BufferSource>,
): Promise<void> {
  try {
    for await (const piece of pieces) await writer.write(piece);
    await writer.close();
  } catch (error) {
    // Whoever reads the other end hears of it.
    await writer.abort(error).catch(() => {});
  }
}

async function* cut(packed: AsyncIterable<Bytes> | Iterable<Bytes>): AsyncGenerator<Bytes, void> {
  for await (const bytes of packed) {
    for (let at = 0; at < bytes.length; at += PACKED_PIECE_BYTES) {
      yield bytes.subarray(at, at + PACKED_PIECE_BYTES);
    }
  }
}
