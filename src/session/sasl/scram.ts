import { randomBase36 } from '../../chats/stanza';
import { base64ToBytes, bytesToBase64, utf8ToBase64 } from '../../common/bytes';
import { type SaslCredentials, SaslError, type SaslMechanism } from './types';

/** No channel binding and no authorisation identity. */
const GS2_HEADER = 'n,,';
const NONCE_LENGTH = 32;
const HASH_BITS = { 'SHA-1': 160, 'SHA-256': 256 };

type Hash = keyof typeof HASH_BITS;

/** SCRAM (RFC 5802, RFC 7677): the password never travels, and the server has to know it too. */
export class ScramMechanism implements SaslMechanism {
  readonly name: `SCRAM-${Hash}`;
  #stage: 'initial' | 'challenge' | 'final' = 'initial';
  #clientFirstBare = '';
  #serverFirst = '';
  #serverSignature: string | null = null;
  #isServerProven = false;

  constructor(
    private readonly hash: Hash,
    readonly clientNonce: string = randomBase36(NONCE_LENGTH),
  ) {
    this.name = `SCRAM-${hash}`;
  }

  response(credentials: SaslCredentials): string | Promise<string> {
    if (this.#stage === 'initial') {
      this.#stage = 'challenge';
      this.#clientFirstBare = `n=${escapeName(credentials.username)},r=${this.clientNonce}`;
      return GS2_HEADER + this.#clientFirstBare;
    }
    return this.#stage === 'challenge' ? this.#prove(credentials.password) : '';
  }

  challenge(text: string): void {
    if (this.#stage === 'final') this.#checkServer(text);
    else this.#serverFirst = text;
  }

  finish(text: string | null): void {
    if (text) this.#checkServer(text);
    if (!this.#isServerProven) throw new SaslError('server-not-proven');
  }

  async #prove(password: string): Promise<string> {
    const { hash } = this;
    const fields = readFields(this.#serverFirst);
    const nonce = fields.get('r') ?? '';
    if (!nonce.startsWith(this.clientNonce) || nonce.length === this.clientNonce.length) {
      throw new SaslError('foreign-nonce');
    }
    const iterations = Number(fields.get('i'));
    if (!Number.isInteger(iterations) || iterations < 1) throw new SaslError('bad-challenge');

    const salt = readBase64(fields.get('s') ?? '');
    const salted = await saltPassword(hash, password, salt, iterations);
    const withoutProof = `c=${utf8ToBase64(GS2_HEADER)},r=${nonce}`;
    const exchange = [this.#clientFirstBare, this.#serverFirst, withoutProof].join(',');
    const clientKey = await hmac(hash, salted, 'Client Key');
    const storedKey = await crypto.subtle.digest(hash, clientKey);
    const clientSignature = await hmac(hash, new Uint8Array(storedKey), exchange);
    const proof = clientKey.map((byte, index) => byte ^ (clientSignature[index] ?? 0));

    const serverKey = await hmac(hash, salted, 'Server Key');
    this.#serverSignature = bytesToBase64(await hmac(hash, serverKey, exchange));
    this.#stage = 'final';
    return `${withoutProof},p=${bytesToBase64(proof)}`;
  }

  #checkServer(text: string): void {
    const fields = readFields(text);
    const refusal = fields.get('e');
    if (refusal) throw new SaslError(refusal);
    if (this.#serverSignature === null || fields.get('v') !== this.#serverSignature) {
      throw new SaslError('server-not-proven');
    }
    this.#isServerProven = true;
  }
}

function escapeName(name: string): string {
  return name.replaceAll('=', '=3D').replaceAll(',', '=2C');
}

/** Values may hold "=", as base64 does; the first "=" ends the key. */
function readFields(message: string): Map<string, string> {
  return new Map(
    message.split(',').map((pair) => {
      const equals = pair.indexOf('=');
      return [pair.slice(0, equals), pair.slice(equals + 1)];
    }),
  );
}

function readBase64(text: string): Uint8Array<ArrayBuffer> {
  try {
    return base64ToBytes(text);
  } catch {
    throw new SaslError('bad-challenge');
  }
}

async function saltPassword(
  hash: Hash,
  password: string,
  salt: Uint8Array<ArrayBuffer>,
  iterations: number,
) {
  const secret = new TextEncoder().encode(password);
  const key = await crypto.subtle.importKey('raw', secret, 'PBKDF2', false, ['deriveBits']);
  const algorithm = { name: 'PBKDF2', hash, salt, iterations };
  return new Uint8Array(await crypto.subtle.deriveBits(algorithm, key, HASH_BITS[hash]));
}

async function hmac(hash: Hash, secret: Uint8Array<ArrayBuffer>, text: string) {
  const algorithm = { name: 'HMAC', hash };
  const key = await crypto.subtle.importKey('raw', secret, algorithm, false, ['sign']);
  return new Uint8Array(await crypto.subtle.sign('HMAC', key, new TextEncoder().encode(text)));
}
