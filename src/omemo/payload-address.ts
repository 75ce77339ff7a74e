import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex } from '../common/bytes';

/** A sealed text with everything that its key is bound to: no other message may open with it. */
export interface PayloadContext {
  /** Bare JIDs. */
  sender: string;
  senderDevice: number;
  isGroup: boolean;
  destination: string;
  ivB64: string;
  payloadB64: string;
}

/** Where the key of a text is kept, so that it opens again after a restart. */
export function payloadCacheAddress(context: PayloadContext): string {
  const { sender, senderDevice, isGroup, destination, ivB64, payloadB64 } = context;
  if (!sender || !destination || !Number.isSafeInteger(senderDevice) || senderDevice <= 0) {
    throw new Error('Invalid authenticated payload context');
  }
  const road = isGroup ? 'group' : 'direct';
  const parts = ['orvanta-payload-v2', sender, senderDevice, road, destination, ivB64, payloadB64];
  return `v2:${bytesToHex(sha256(new TextEncoder().encode(JSON.stringify(parts))))}`;
}
