const FIRST_CAPACITY = 1 << 20;

/**
 * Joins pieces into one buffer, without holding them beside it. `expected` is what the sender has
 * promised, which may be wrong.
 */
export function createByteCollector(expected: number | undefined) {
  let bytes = new Uint8Array(expected || FIRST_CAPACITY);
  let length = 0;
  return {
    add(piece: Uint8Array): number {
      const needed = length + piece.length;
      if (needed > bytes.length) {
        bytes = new Uint8Array(bytes.buffer.transfer(Math.max(needed, bytes.length * 2)));
      }
      bytes.set(piece, length);
      length = needed;
      return length;
    },
    finish: (): ArrayBuffer =>
      length === bytes.length ? bytes.buffer : bytes.buffer.transfer(length),
  };
}
