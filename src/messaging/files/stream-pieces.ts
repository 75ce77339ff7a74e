/** What comes out of a stream. Safari can't go through the stream itself, nor can Chromium before 124. */
export async function* piecesOf<Piece>(
  stream: ReadableStream<Piece>,
): AsyncGenerator<Piece, void, undefined> {
  const reader = stream.getReader();
  try {
    for (;;) {
      const { value, done } = await reader.read();
      if (done) return;
      yield value;
    }
  } finally {
    // Nobody may want the rest.
    reader.cancel().catch(() => {});
  }
}
