/**
 * The keys that one computer can press on another: the browser's name of the place on the keyboard, and
 * the code under which Windows knows it. Both sides go by this table, and a peer ignores what it lacks.
 */
const LINK_KEY_CODES: ReadonlyMap<string, number> = new Map([
  ['Backspace', 8],
  ['Tab', 9],
  ['Enter', 13],
  ['Escape', 27],
  ['Space', 32],
  ['PageUp', 33],
  ['PageDown', 34],
  ['End', 35],
  ['Home', 36],
  ['ArrowLeft', 37],
  ['ArrowUp', 38],
  ['ArrowRight', 39],
  ['ArrowDown', 40],
  ['Delete', 46],
  ['MetaLeft', 91],
  ['MetaRight', 92],
  ['ShiftLeft', 160],
  ['ShiftRight', 161],
  ['ControlLeft', 162],
  ['ControlRight', 163],
  ['AltLeft', 164],
  ['AltRight', 165],
  // Around the letters. Russian has seven more of them here, the dot, the comma and the hyphen.
  ['Semicolon', 186],
  ['Equal', 187],
  ['Comma', 188],
  ['Minus', 189],
  ['Period', 190],
  ['Slash', 191],
  ['Backquote', 192],
  ['BracketLeft', 219],
  ['Backslash', 220],
  ['BracketRight', 221],
  ['Quote', 222],
  ...Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', keyOf('Key')),
  ...Array.from('0123456789', keyOf('Digit')),
  ...Array.from({ length: 12 }, (_, index): [string, number] => [`F${index + 1}`, 112 + index]),
]);

const CODES = new Set(LINK_KEY_CODES.values());

export function linkVirtualKey(code: string): number | null {
  return LINK_KEY_CODES.get(code) ?? null;
}

export function isAllowedLinkKey(virtualKey: unknown): virtualKey is number {
  return CODES.has(virtualKey as number);
}

/** Letters and digits have the codes of their signs. */
function keyOf(kind: string) {
  return (sign: string): [string, number] => [kind + sign, sign.charCodeAt(0)];
}
