/** What is unpacked at once. A hostile file grows a thousandfold. */
const PACKED_PIECE_BYTES = 1 << 16;

/** Compresses a text of any length that comes piece by piece. */
export async function gzip(pieces: AsyncIterable<Uint8Array<ArrayBuffer>>): Promise<ArrayBuffer> {
  const { readable, writable } = new CompressionStream('gzip');
  const packed = new Response(readable).arrayBuffer();
  // Whoever writes hears of a failure as well.
  packed.catch(() => {});
  const writer = writable.getWriter();
  for await (const piece of pieces) await writer.write(piece);
  await writer.close();
  return packed;
}

/** Fails as soon as more than `maxBytes` come out. */
export async function* gunzip(
  packed: Uint8Array<ArrayBuffer>,
  maxBytes: number,
): AsyncGenerator<Uint8Array> {
  let at = 0;
  const source = new ReadableStream<Uint8Array<ArrayBuffer>>({
    pull(controller) {
      if (at >= packed.length) return controller.close();
      const start = at;
      at += PACKED_PIECE_BYTES;
      controller.enqueue(packed.subarray(start, at));
    },
  });
  let size = 0;
  for await (const bytes of source.pipeThrough(new DecompressionStream('gzip'))) {
    size += bytes.length;
    if (size > maxBytes) throw new Error('more than expected in a compressed file');
    yield bytes;
  }
}
