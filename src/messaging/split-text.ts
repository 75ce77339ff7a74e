import { cutText } from '../common/text';

/** What one message may hold, so that its stanza passes every server on the way. */
const MAX_BODY_CHARS = 60_000;

/** Splits a long text into messages, at the end of a line or a word where there is one nearby. */
export function splitText(text: string, maxChars = MAX_BODY_CHARS): string[] {
  const parts: string[] = [];
  let rest = text;
  while (rest.length > maxChars) {
    const head = cutText(rest, maxChars);
    const near = head.slice(head.length >> 1);
    const breakAt = Math.max(near.lastIndexOf('\n'), near.lastIndexOf(' '));
    const length = breakAt < 0 ? head.length : (head.length >> 1) + breakAt + 1;
    parts.push(rest.slice(0, length));
    rest = rest.slice(length);
  }
  return [...parts, rest];
}
