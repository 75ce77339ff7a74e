import { base64ToBytes, bytesToHex } from '../common/bytes';
import { KEY_TYPE } from '../common/omemo-snapshot';

/** An identity key as people compare it: groups of 8 digits; "" for text that is no key. */
export function fingerprintFromPubB64(text: string): string {
  try {
    const key = base64ToBytes(text.replace(/\s/g, ''));
    const core = key.length === 33 && key[0] === KEY_TYPE ? key.subarray(1) : key;
    return (
      bytesToHex(core)
        .toUpperCase()
        .match(/.{1,8}/g)
        ?.join(' ') ?? ''
    );
  } catch {
    return '';
  }
}

/** The digits alone, for programs to compare and carry. */
export function normalizeFingerprint(fingerprint: string): string {
  return fingerprint.replace(/\s/g, '').toUpperCase();
}
