import { base64ToBytes, bytesToBase64 } from '../src/common/bytes';
import { isRecord } from '../src/common/record';

const MARK = '$bytes';

/** Writes plain data as text, byte arrays included. */
export function toText(value: unknown): string {
  return JSON.stringify(value, function (this: Record<string, unknown>, key, member: unknown) {
    // Node.js turns a Buffer into a list of numbers before it gets here.
    const original = this[key];
    if (original instanceof Uint8Array) return { [MARK]: bytesToBase64(original) };
    // A record that has the mark among its own keys is wrapped, so that it returns as it was.
    return isRecord(member) && MARK in member ? { [MARK]: Object.entries(member) } : member;
  });
}

export function fromText(text: string): unknown {
  return JSON.parse(text, (_key, member: unknown) => {
    if (!isRecord(member) || !(MARK in member)) return member;
    const held = member[MARK];
    return typeof held === 'string' ? base64ToBytes(held) : Object.fromEntries(held as []);
  });
}
