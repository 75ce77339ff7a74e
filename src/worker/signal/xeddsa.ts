import { ed25519 } from '@noble/curves/ed25519.js';
import { bytesToNumberLE, concatBytes } from '@noble/curves/utils.js';
import { sha512 } from '@noble/hashes/sha2.js';
import { randomBytes } from '@noble/hashes/utils.js';
import { publicKeyCore } from './curve';

const { BASE, Fn: scalars, Fp: field } = ed25519.Point;

// Keeps the hash that makes the nonce apart from every hash over a real point.
const NONCE_PREFIX = new Uint8Array(32).fill(0xff);
NONCE_PREFIX[0] = 0xfe;

const SIGN_BIT = 0x80;

/** Signs with a Curve25519 private key, so that one key serves agreement and signature. */
export function sign(privateKey: Uint8Array, message: Uint8Array): Uint8Array {
  const scalar = scalars.create(bytesToNumberLE(privateKey));
  const point = BASE.multiply(scalar).toBytes();
  // The verifier only knows the point up to its sign, so both sides take the positive one.
  const isNegative = (Number(point[31]) & SIGN_BIT) !== 0;
  const secret = isNegative ? scalars.neg(scalar) : scalar;
  point[31] = Number(point[31]) & ~SIGN_BIT;

  const nonce = hashToScalar(NONCE_PREFIX, scalars.toBytes(secret), message, randomBytes(64));
  const commitment = BASE.multiply(nonce).toBytes();
  const challenge = hashToScalar(commitment, point, message);
  const response = scalars.add(nonce, scalars.mul(challenge, secret));
  return concatBytes(commitment, scalars.toBytes(response));
}

export function verify(publicKey: Uint8Array, message: Uint8Array, signature: Uint8Array): boolean {
  if (signature.length !== 64) return false;
  const u = field.create(bytesToNumberLE(publicKeyCore(publicKey)) & ((1n << 255n) - 1n));
  const divisor = field.add(u, field.ONE);
  if (field.is0(divisor)) return false;
  const point = field.toBytes(field.div(field.sub(u, field.ONE), divisor));
  // Older signers leave their point's sign in the signature's last bit.
  const plain = signature.slice();
  point[31] = Number(point[31]) | (Number(plain[63]) & SIGN_BIT);
  plain[63] = Number(plain[63]) & ~SIGN_BIT;
  return ed25519.verify(plain, message, point, { zip215: false });
}

function hashToScalar(...parts: Uint8Array[]): bigint {
  return scalars.create(bytesToNumberLE(sha512(concatBytes(...parts))));
}
