import { sign } from 'node:crypto';

/**
 * Signs what an update feed says of a release, in the order in which it says it.
 *
 * @param {Record<string, unknown>} feed
 * @param {import('node:crypto').KeyObject} publisherKey
 */
export function signRelease({ signature: _old, ...release }, publisherKey) {
  const signature = sign(null, Buffer.from(JSON.stringify(release)), publisherKey);
  return { ...release, signature: signature.toString('base64') };
}
