import { sign } from 'node:crypto';
import { dump, load } from 'js-yaml';

/**
 * Signs what an update feed says about a release. The installed applications compare the record as
 * they read it, so it is signed as read.
 *
 * @param {string} feed the text that the installer's builder wrote
 * @param {import('node:crypto').KeyObject} publisherKey
 */
export function signRelease(feed, publisherKey) {
  const { signature: _old, ...release } = load(feed);
  const signature = sign(null, Buffer.from(JSON.stringify(release)), publisherKey);
  return dump({ ...release, signature: signature.toString('base64') }, { lineWidth: -1 });
}
