/**
 * AES-GCM piece by piece (NIST SP 800-38D), for files that are too large to be held whole. The
 * browser's own takes all bytes at once, but it has both parts: counter mode for the bytes, and,
 * for the tag, the hash over what is only authenticated. The hash is a polynomial, so those of the
 * pieces add up to that of the whole.
 */
export interface GcmStream {
  /**
   * Pieces come in order, and needn't wait for each other; each but the last consists of whole
   * blocks of 16 bytes.
   */
  encrypt(piece: Bytes): Promise<ArrayBuffer>;
  decrypt(piece: Bytes): Promise<ArrayBuffer>;
  /** Of everything so far. */
  tag(): Promise<Bytes>;
}

/** One key, for the two things that the browser does with it. */
export interface GcmKeys {
  counterKey: CryptoKey;
  hashKey: CryptoKey;
}

type Bytes = Uint8Array<ArrayBuffer>;

export const TAG_BYTES = 16;
const BLOCK_BYTES = 16;
const EMPTY = new Uint8Array(0);
/** The first bit is the lowest power. */
const ONE = 1n << 127n;
const REDUCTION = 0xe1n << 120n;
const LOW_WORD = 0xffff_ffffn;

export async function importGcmKeys(bytes: Bytes): Promise<GcmKeys> {
  const [counterKey, hashKey] = await Promise.all([
    crypto.subtle.importKey('raw', bytes, 'AES-CTR', false, ['encrypt']),
    crypto.subtle.importKey('raw', bytes, 'AES-GCM', false, ['encrypt']),
  ]);
  return { counterKey, hashKey };
}

export async function createGcmStream(
  { counterKey, hashKey }: GcmKeys,
  iv: Bytes,
): Promise<GcmStream> {
  const encryptBlock = async (block: bigint) => toNumber(await countFrom(block, toBytes(0n)));
  const h = await encryptBlock(0n);
  const start = iv.length === 12 ? (toNumber(iv) << 32n) | 1n : hashOfIv(iv, h);
  const mask = await encryptBlock(start);
  const hashIv = new Uint8Array(12);
  const hashMask = await encryptBlock(1n);
  const powers = new Map<number, bigint>();
  let doneBytes = 0;
  /** Of all so far, times h: the browser always goes one step further, to the lengths. */
  let hash = Promise.resolve(0n);

  return {
    encrypt(piece) {
      const sealed = countFrom(nextCounter(piece), piece);
      addHash(sealed.then(hashOf), piece.length);
      return sealed;
    },
    decrypt(piece) {
      addHash(hashOf(piece), piece.length);
      return countFrom(nextCounter(piece), piece);
    },
    tag: async () => toBytes((await hash) ^ multiply(lengths(0, doneBytes), h) ^ mask),
  };

  function countFrom(counter: bigint, bytes: Bytes): Promise<ArrayBuffer> {
    return crypto.subtle.encrypt(
      { name: 'AES-CTR', counter: toBytes(counter), length: 32 },
      counterKey,
      bytes,
    );
  }

  /** Only the last word counts, and starts again after its highest value. */
  function nextCounter({ length }: Bytes): bigint {
    const word = ((start & LOW_WORD) + 1n + BigInt(doneBytes / BLOCK_BYTES)) & LOW_WORD;
    doneBytes += length;
    return (start & ~LOW_WORD) | word;
  }

  async function hashOf(piece: Bytes | ArrayBuffer): Promise<bigint> {
    // Until the hash is there, the piece may have given its memory back.
    const { byteLength } = piece;
    const tag = await crypto.subtle.encrypt(
      { name: 'AES-GCM', iv: hashIv, additionalData: piece },
      hashKey,
      EMPTY,
    );
    return toNumber(tag) ^ hashMask ^ multiply(lengths(byteLength, 0), h);
  }

  function addHash(next: Promise<bigint>, bytes: number): void {
    const blocks = Math.ceil(bytes / BLOCK_BYTES);
    hash = Promise.all([hash, next]).then(
      ([before, piece]) => multiply(before, powerOfH(blocks)) ^ piece,
    );
  }

  function powerOfH(exponent: number): bigint {
    if (exponent === 0) return ONE;
    const known = powers.get(exponent);
    if (known !== undefined) return known;
    const half = powerOfH(exponent >> 1);
    const square = multiply(half, half);
    const power = exponent % 2 === 1 ? multiply(square, h) : square;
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
