import { createHash, generateKeyPairSync } from 'node:crypto';
import { load } from 'js-yaml';
import { expect, it } from 'vitest';
import { signRelease } from '../../../scripts/sign-release.mjs';
import { demandPublisher } from './publisher';

const publisher = generateKeyPairSync('ed25519');
const publicKey = publisher.publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
const sha512 = createHash('sha512').update('program').digest('base64');

function judge(feed: string, key = publisher.privateKey): void {
  demandPublisher(load(signRelease(feed, key)), publicKey);
}

it('takes a release as the installer builder writes it, signed by the publisher alone', () => {
  const feed = `version: 0.7.0
files:
  - url: Orvanta-0.7.0.exe
    sha512: ${sha512}
    size: 104857600
path: Orvanta-0.7.0.exe
sha512: ${sha512}
releaseDate: '2027-01-01T12:00:00.000Z'
`;
  expect(() => judge(feed)).not.toThrow();
  const { privateKey } = generateKeyPairSync('ed25519');
  expect(() => judge(feed, privateKey)).toThrow('не издателем');
});

it.each([
  ['no file', 'version: 0.7.0'],
  ['a file without a digest', 'files: [{ url: a.exe, sha2: abc }]'],
  ['an empty digest beside a good one', `files: [{ sha512: ${sha512} }, { sha512: "" }]`],
])('refuses %s', (_name, feed) => {
  expect(() => judge(feed)).toThrow('нет контрольной суммы');
});
