/**
 * AES-GCM piece by piece (NIST SP 800-38D), for files that are too large to be held whole. The
 * browser's own takes all bytes at once, but it has both parts: counter mode for the bytes, and,
 * for the tag, the hash over what is only authenticated. The hash is a polynomial, so those of the
 * pieces add up to that of the whole.
 */
export interface GcmStream {
  /** Pieces come in order; each but the last consists of whole blocks of 16 bytes. */
  encrypt(piece: Bytes): Promise<ArrayBuffer>;
  decrypt(piece: Bytes): Promise<ArrayBuffer>;
  /** Of everything so far. */
  tag(): Promise<Bytes>;
}

type Bytes = Uint8Array<ArrayBuffer>;

export const TAG_BYTES = 16;
const BLOCK_BYTES = 16;
const EMPTY = new Uint8Array(0);
const REDUCTION = 0xe1n << 120n;
const LOW_WORD = 0xffff_ffffn;

export async function createGcmStream(keyBytes: Bytes, iv: Bytes): Promise<GcmStream> {
  const [counterKey, hashKey] = await Promise.all([
    crypto.subtle.importKey('raw', keyBytes, 'AES-CTR', false, ['encrypt']),
    crypto.subtle.importKey('raw', keyBytes, 'AES-GCM', false, ['encrypt']),
  ]);
  const encryptBlock = async (block: bigint) => toNumber(await countFrom(block, toBytes(0n)));
  const h = await encryptBlock(0n);
  const start = iv.length === 12 ? (toNumber(iv) << 32n) | 1n : hashOfIv(iv, h);
  const mask = await encryptBlock(start);
  const hashIv = new Uint8Array(12);
  const hashMask = await encryptBlock(1n);
  const powers = new Map<number, bigint>();
  let doneBytes = 0;
  /** The hash so far, times h: the browser always goes one step further, to the lengths. */
  let hash = 0n;

  return {
    async encrypt(piece) {
      const sealed = await countFrom(counterAt(doneBytes), piece);
      await take(new Uint8Array(sealed));
      return sealed;
    },
    async decrypt(piece) {
      const [opened] = await Promise.all([countFrom(counterAt(doneBytes), piece), take(piece)]);
      return opened;
    },
    tag: async () => toBytes(hash ^ multiply(lengths(0, doneBytes), h) ^ mask),
  };

  function countFrom(counter: bigint, bytes: Bytes): Promise<ArrayBuffer> {
    return crypto.subtle.encrypt(
      { name: 'AES-CTR', counter: toBytes(counter), length: 32 },
      counterKey,
      bytes,
    );
  }

  /** Only the last word counts, and starts again after its highest value. */
  function counterAt(offset: number): bigint {
    const word = ((start & LOW_WORD) + 1n + BigInt(offset / BLOCK_BYTES)) & LOW_WORD;
    return (start & ~LOW_WORD) | word;
  }

  async function take(piece: Bytes): Promise<void> {
    if (piece.length === 0) return;
    doneBytes += piece.length;
    const tag = await crypto.subtle.encrypt(
      { name: 'AES-GCM', iv: hashIv, additionalData: piece },
      hashKey,
      EMPTY,
    );
    const ofPiece = toNumber(tag) ^ hashMask ^ multiply(lengths(piece.length, 0), h);
    hash = multiply(hash, powerOfH(Math.ceil(piece.length / BLOCK_BYTES))) ^ ofPiece;
  }

  function powerOfH(exponent: number): bigint {
    const known = powers.get(exponent);
    if (known !== undefined) return known;
    const half = exponent > 1 ? powerOfH(exponent >> 1) : h;
    const square = exponent > 1 ? multiply(half, half) : h;
    const power = exponent > 1 && exponent % 2 === 1 ? multiply(square, h) : square;
    powers.set(exponent, power);
    return power;
  }
}

function hashOfIv(iv: Bytes, h: bigint): bigint {
  let hash = 0n;
  for (let at = 0; at < iv.length; at += BLOCK_BYTES) {
    const block = new Uint8Array(BLOCK_BYTES);
    block.set(iv.subarray(at, at + BLOCK_BYTES));
    hash = multiply(hash ^ toNumber(block), h);
  }
  return multiply(hash ^ lengths(0, iv.length), h);
}

/** In the field of 2^128 elements, where the first bit is the lowest power. */
function multiply(a: bigint, b: bigint): bigint {
  let product = 0n;
  let shifted = b;
  for (let bit = 127n; bit >= 0n; bit--) {
    if ((a >> bit) & 1n) product ^= shifted;
    shifted = shifted & 1n ? (shifted >> 1n) ^ REDUCTION : shifted >> 1n;
  }
  return product;
}

function lengths(authenticatedBytes: number, sealedBytes: number): bigint {
  return (BigInt(authenticatedBytes * 8) << 64n) | BigInt(sealedBytes * 8);
}

function toNumber(bytes: ArrayBuffer | Bytes): bigint {
  let value = 0n;
  for (const byte of new Uint8Array(bytes)) value = (value << 8n) | BigInt(byte);
  return value;
}

function toBytes(value: bigint): Bytes {
  const bytes = new Uint8Array(BLOCK_BYTES);
  new DataView(bytes.buffer).setBigUint64(0, value >> 64n);
  new DataView(bytes.buffer).setBigUint64(8, value & 0xffff_ffff_ffff_ffffn);
  return bytes;
}
