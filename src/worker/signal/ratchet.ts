import { hkdf } from '@noble/hashes/hkdf.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { base64ToBytes, bytesToBase64 } from '../../common/bytes';
import type { StoredKeyPair } from '../../common/omemo-snapshot';
import { agree, generateKeyPair, storedKeyPair } from './curve';
import { SignalError } from './errors';
import type { RatchetMessage } from './wire';

/** How many messages may be missing at once, and how many of their keys are kept. */
export const MAX_SKIPPED_KEYS = 2000;
/** Chains the peer has left behind; a key that is still missing after so many turns is given up. */
const MAX_RECEIVING_CHAINS = 20;

const MESSAGE_STEP = Uint8Array.of(1);
const CHAIN_STEP = Uint8Array.of(2);
const RATCHET_INFO = new TextEncoder().encode('WhisperRatchet');

/** The Double Ratchet's state as it is stored: every key in base64. Steps give a new state. */
export interface Ratchet {
  rootKey: string;
  /** Absent from the peer's latest turn until this device writes again. */
  sending?: { ratchetKey: StoredKeyPair; chainKey: string; next: number };
  /** The last index of the sending chain before. */
  previousCounter: number;
  /** Newest first. */
  receiving: ReceivingChain[];
}

export interface ReceivingChain {
  /** The peer's public key of that turn. */
  ratchetKey: string;
  /** Erased as soon as the peer has left the chain. */
  chainKey?: string;
  next: number;
  /** Keys of messages that haven't come yet, oldest first. */
  skipped: [counter: number, seed: string][];
}

export type RatchetHeader = Pick<RatchetMessage, 'counter' | 'previousCounter'> & {
  ratchetKey: string;
};

/** Takes the key for the next outgoing message; `seed` is all that its keys are made of. */
export function stepSending(state: Ratchet): {
  state: Ratchet;
  header: RatchetHeader;
  seed: Uint8Array;
} {
  const { rootKey, sending } = state.sending
    ? { rootKey: state.rootKey, sending: state.sending }
    : startSending(state);
  const { seed, chainKey } = stepChain(sending.chainKey);
  return {
    state: { ...state, rootKey, sending: { ...sending, chainKey, next: sending.next + 1 } },
    header: {
      ratchetKey: sending.ratchetKey.pubKey,
      counter: sending.next,
      previousCounter: state.previousCounter,
    },
    seed,
  };
}

/** Takes the key of an incoming message. The state counts only once the message proved genuine. */
export function stepReceiving(
  state: Ratchet,
  header: RatchetHeader,
): { state: Ratchet; seed: Uint8Array } {
  const turned = knowsChain(state, header.ratchetKey) ? state : turn(state, header);
  const index = turned.receiving.findIndex((chain) => chain.ratchetKey === header.ratchetKey);
  const chain = turned.receiving[index];
  if (!chain) throw new SignalError('InvalidMessage', 'No chain for this message');
  const taken = takeKey(chain, header.counter);
  return {
    state: { ...turned, receiving: turned.receiving.with(index, taken.chain) },
    seed: taken.seed,
  };
}

export function knowsChain(state: Ratchet, ratchetKey: string): boolean {
  return state.receiving.some((chain) => chain.ratchetKey === ratchetKey);
}

/** A new key pair for each turn lets the conversation heal after a key was stolen. */
function startSending(state: Ratchet) {
  const peer = state.receiving[0];
  if (!peer) throw new SignalError('NoSession', 'The session has no peer key');
  const ratchetKey = generateKeyPair();
  const { rootKey, chainKey } = mixRoot(state.rootKey, ratchetKey.privKey, peer.ratchetKey);
  return { rootKey, sending: { ratchetKey: storedKeyPair(ratchetKey), chainKey, next: 0 } };
}

/** The peer has answered with a new key: its old chain ends, and so does ours. */
function turn(state: Ratchet, header: RatchetHeader): Ratchet {
  if (!state.sending) throw new SignalError('InvalidMessage', 'Bad MAC');
  const { rootKey, chainKey } = mixRoot(
    state.rootKey,
    base64ToBytes(state.sending.ratchetKey.privKey),
    header.ratchetKey,
  );
  const [left, ...older] = state.receiving;
  return {
    rootKey,
    previousCounter: Math.max(state.sending.next - 1, 0),
    receiving: [
      { ratchetKey: header.ratchetKey, chainKey, next: 0, skipped: [] },
      ...(left ? [endChain(left, header.previousCounter)] : []),
      ...older,
    ].slice(0, MAX_RECEIVING_CHAINS),
  };
}

function endChain(chain: ReceivingChain, lastCounter: number): ReceivingChain {
  // A claim beyond the limit costs the keys of that chain, not the whole session.
  const isWithinReach = lastCounter + 1 - chain.next <= MAX_SKIPPED_KEYS;
  const ended = isWithinReach ? skipTo(chain, lastCounter + 1) : chain;
  return { ratchetKey: ended.ratchetKey, next: ended.next, skipped: ended.skipped };
}

function takeKey(chain: ReceivingChain, counter: number) {
  if (counter < chain.next || !chain.chainKey) {
    const seed = chain.skipped.find(([skipped]) => skipped === counter)?.[1];
    if (!seed) throw new SignalError('MessageCounterError', 'Key used already or dropped');
    const skipped = chain.skipped.filter(([other]) => other !== counter);
    return { chain: { ...chain, skipped }, seed: base64ToBytes(seed) };
  }
  const reached = skipTo(chain, counter);
  const { seed, chainKey } = stepChain(reached.chainKey ?? '');
  return { chain: { ...reached, chainKey, next: counter + 1 }, seed };
}

function skipTo(chain: ReceivingChain, counter: number): ReceivingChain {
  if (!chain.chainKey || counter <= chain.next) return chain;
  if (counter - chain.next > MAX_SKIPPED_KEYS) {
    throw new SignalError('InvalidMessage', `Over ${MAX_SKIPPED_KEYS} messages into the future`);
  }
  const skipped = [...chain.skipped];
  let { chainKey } = chain;
  for (let missing = chain.next; missing < counter; missing++) {
    const step = stepChain(chainKey);
    skipped.push([missing, bytesToBase64(step.seed)]);
    chainKey = step.chainKey;
  }
  return { ...chain, chainKey, next: counter, skipped };
}

function stepChain(chainKey: string): { seed: Uint8Array; chainKey: string } {
  const key = base64ToBytes(chainKey);
  return {
    seed: hmac(sha256, key, MESSAGE_STEP),
    chainKey: bytesToBase64(hmac(sha256, key, CHAIN_STEP)),
  };
}

function mixRoot(rootKey: string, privateKey: Uint8Array, peerKey: string) {
  const secret = agree(privateKey, base64ToBytes(peerKey));
  const mixed = hkdf(sha256, secret, base64ToBytes(rootKey), RATCHET_INFO, 64);
  return {
    rootKey: bytesToBase64(mixed.subarray(0, 32)),
    chainKey: bytesToBase64(mixed.subarray(32)),
  };
}
