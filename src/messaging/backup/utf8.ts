const UNITS_AT_ONCE = 1 << 13;
/** One character can add two. */
const units = new Uint16Array(UNITS_AT_ONCE + 1);

/**
 * The text of valid UTF-8. What a `TextDecoder` returns lies outside the page's heap, and many such
 * strings are freed together later, which holds the page up for as long as half a second.
 */
export function readUtf8(bytes: Uint8Array): string {
  let text = '';
  let at = 0;
  const next = () => (bytes[at++] ?? 0) & 0x3f;
  while (at < bytes.length) {
    let length = 0;
    while (length < UNITS_AT_ONCE && at < bytes.length) {
      const first = bytes[at++] ?? 0;
      if (first < 0x80) units[length++] = first;
      else if (first < 0xe0) units[length++] = ((first & 0x1f) << 6) | next();
      else if (first < 0xf0) units[length++] = ((first & 0xf) << 12) | (next() << 6) | next();
      else {
        const point = ((first & 7) << 18) | (next() << 12) | (next() << 6) | next();
        units[length++] = 0xd7c0 + (point >> 10);
        units[length++] = 0xdc00 | (point & 0x3ff);
      }
    }
    text += Reflect.apply(String.fromCharCode, null, units.subarray(0, length));
  }
  return text;
}
