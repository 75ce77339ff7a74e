import { generateKeyPairSync } from 'node:crypto';

/** A new identity key pair as a key store holds it. */
export function makeIdentity() {
  const { x = '', d = '' } = generateKeyPairSync('x25519').privateKey.export({ format: 'jwk' });
  const toBase64 = (text: string) => Buffer.from(text, 'base64url').toString('base64');
  return { pubKey: toBase64(x), privKey: toBase64(d) };
}
