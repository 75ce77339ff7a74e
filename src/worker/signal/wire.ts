import { isPublicKey } from './curve';
import { SignalError } from './errors';

/** Message version 3, written by an implementation of version 3. */
const VERSION_BYTE = 0x33;
const MAX_UINT32 = 0xffff_ffff;

export interface RatchetMessage {
  ratchetKey: Uint8Array;
  counter: number;
  previousCounter: number;
  ciphertext: Uint8Array;
}

export interface PreKeyMessage {
  registrationId: number;
  preKeyId?: number;
  signedPreKeyId: number;
  baseKey: Uint8Array;
  identityKey: Uint8Array;
  /** The sealed ratchet message inside. */
  message: Uint8Array;
}

export function writeRatchetMessage(message: RatchetMessage): Uint8Array {
  return writeFields([
    [1, message.ratchetKey],
    [2, message.counter],
    [3, message.previousCounter],
    [4, message.ciphertext],
  ]);
}

export function readRatchetMessage(bytes: Uint8Array): RatchetMessage {
  const fields = readFields(bytes);
  return {
    ratchetKey: publicKeyField(fields, 1),
    counter: numberField(fields, 2),
    previousCounter: numberField(fields, 3, 0),
    ciphertext: bytesField(fields, 4),
  };
}

export function writePreKeyMessage(message: PreKeyMessage): Uint8Array {
  return writeFields([
    [5, message.registrationId],
    [1, message.preKeyId],
    [6, message.signedPreKeyId],
    [2, message.baseKey],
    [3, message.identityKey],
    [4, message.message],
  ]);
}

export function readPreKeyMessage(bytes: Uint8Array): PreKeyMessage {
  const fields = readFields(bytes);
  return {
    registrationId: numberField(fields, 5, 0),
    // Some clients write 0 when the bundle had no one-time pre-key; no such key has that id.
    preKeyId: numberField(fields, 1, 0) || undefined,
    signedPreKeyId: numberField(fields, 6),
    baseKey: publicKeyField(fields, 2),
    identityKey: publicKeyField(fields, 3),
    message: bytesField(fields, 4),
  };
}

type Fields = Map<number, number | Uint8Array>;

function writeFields(fields: [number: number, value: number | Uint8Array | undefined][]) {
  const out = [VERSION_BYTE];
  for (const [number, value] of fields) {
    if (value === undefined) continue;
    if (typeof value === 'number') {
      out.push(number << 3);
      writeVarint(out, value);
    } else {
      out.push((number << 3) | 2);
      writeVarint(out, value.length);
      out.push(...value);
    }
  }
  return Uint8Array.from(out);
}

function readFields(bytes: Uint8Array): Fields {
  const version = Number(bytes[0]) >> 4;
  if (version !== 3) throw invalid(`Unknown message version ${version}`);
  const fields: Fields = new Map();
  const at = { position: 1 };
  while (at.position < bytes.length) {
    const tag = readVarint(bytes, at);
    const number = tag >>> 3;
    switch (tag & 7) {
      case 0:
        fields.set(number, readVarint(bytes, at));
        break;
      case 1:
        skip(bytes, at, 8);
        break;
      case 2:
        fields.set(number, skip(bytes, at, readVarint(bytes, at)));
        break;
      case 5:
        skip(bytes, at, 4);
        break;
      default:
        throw invalid('Malformed message');
    }
  }
  return fields;
}

function writeVarint(out: number[], value: number): void {
  let rest = value;
  while (rest > 0x7f) {
    out.push((rest & 0x7f) | 0x80);
    rest >>>= 7;
  }
  out.push(rest);
}

function readVarint(bytes: Uint8Array, at: { position: number }): number {
  let value = 0;
  for (let scale = 1; scale <= 2 ** 28; scale *= 128) {
    const byte = bytes[at.position++];
    if (byte === undefined) break;
    value += (byte & 0x7f) * scale;
    if (byte < 0x80 && value <= MAX_UINT32) return value;
  }
  throw invalid('Malformed message');
}

function skip(bytes: Uint8Array, at: { position: number }, length: number): Uint8Array {
  const start = at.position;
  at.position += length;
  if (at.position > bytes.length) throw invalid('Malformed message');
  return bytes.subarray(start, at.position);
}

function numberField(fields: Fields, number: number, fallback?: number): number {
  const value = fields.get(number) ?? fallback;
  if (typeof value !== 'number') throw invalid('Incomplete message');
  return value;
}

function bytesField(fields: Fields, number: number): Uint8Array {
  const value = fields.get(number);
  if (!(value instanceof Uint8Array)) throw invalid('Incomplete message');
  return value;
}

function publicKeyField(fields: Fields, number: number): Uint8Array {
  const key = bytesField(fields, number);
  if (key.length !== 33 || !isPublicKey(key)) throw invalid('Malformed key');
  return key;
}

function invalid(message: string): SignalError {
  return new SignalError('InvalidMessage', message);
}
