/** Sealing makes a text a third longer, and the keys of some ninety devices still fit beside it. */
const MAX_PART_BYTES = 24_000;

/**
 * Splits a long text into messages that pass every server on the way, at the end of a line or a word
 * where there is one nearby.
 */
export function splitText(text: string, maxBytes = MAX_PART_BYTES): string[] {
  const parts: string[] = [];
  const encoder = new TextEncoder();
  const room = new Uint8Array(maxBytes);
  let rest = text;
  for (;;) {
    const { read } = encoder.encodeInto(rest, room);
    if (read === rest.length) return [...parts, rest];
    const half = read >> 1;
    const near = rest.slice(half, read);
    const breakAt = Math.max(near.lastIndexOf('\n'), near.lastIndexOf(' '));
    const length = breakAt < 0 ? read : half + breakAt + 1;
    parts.push(rest.slice(0, length));
    rest = rest.slice(length);
  }
}
