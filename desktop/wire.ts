import { base64ToBytes, bytesToBase64 } from '../src/common/bytes';
import { isRecord } from '../src/common/record';

const MARK = '$bytes';
/** The host's runtime is much faster at this than what it shares with the page. */
const toBase64 = typeof Buffer === 'undefined' ? bytesToBase64 : encodeInNode;
const fromBase64 = typeof Buffer === 'undefined' ? base64ToBytes : decodeInNode;

/** Writes plain data as text, byte arrays included. */
export function toText(value: unknown): string {
  return JSON.stringify(value, function (this: Record<string, unknown>, key, member: unknown) {
    // Node.js turns a Buffer into a list of numbers before it gets here.
    const original = this[key];
    if (original instanceof Uint8Array) return { [MARK]: toBase64(original) };
    // A record that has the mark among its own keys is wrapped, so that it returns as it was.
    return isRecord(member) && MARK in member ? { [MARK]: Object.entries(member) } : member;
  });
}

export function fromText(text: string): unknown {
  return JSON.parse(text, (_key, member: unknown) => {
    if (!isRecord(member) || !(MARK in member)) return member;
    const held = member[MARK];
    return typeof held === 'string' ? fromBase64(held) : Object.fromEntries(held as []);
  });
}

function encodeInNode({ buffer, byteOffset, byteLength }: Uint8Array): string {
  return Buffer.from(buffer, byteOffset, byteLength).toString('base64');
}

function decodeInNode(text: string): Uint8Array {
  return Buffer.from(text, 'base64');
}
