import { createHash, generateKeyPairSync } from 'node:crypto';
import { expect, it } from 'vitest';
import { signRelease } from '../../../scripts/sign-release.mjs';
import { demandPublisher } from './publisher';

const publisher = generateKeyPairSync('ed25519');
const publicKey = publisher.publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
const sha512 = createHash('sha512').update('program').digest('base64');

function judge(files: unknown, key = publisher.privateKey): void {
  demandPublisher(signRelease({ version: '0.7.0', files }, key), publicKey);
}

it('takes a release that the publisher has signed, and nobody else', () => {
  const files = [{ url: 'Orvanta-0.7.0.exe', sha512 }];
  expect(() => judge(files)).not.toThrow();
  expect(() => judge(files, generateKeyPairSync('ed25519').privateKey)).toThrow('не издателем');
});

it.each([
  ['no file', undefined],
  ['a file without a digest', [{ url: 'a.exe', sha2: 'abc' }]],
  ['an empty digest beside a good one', [{ sha512 }, { sha512: '' }]],
])('refuses %s', (_name, files) => {
  expect(() => judge(files)).toThrow('нет контрольной суммы');
});

it('refuses a few lines that would fill the memory', () => {
  let part: unknown = [];
  for (let depth = 0; depth < 100; depth++) part = [part, part];
  const release = { version: '0.7.0', files: [{ sha512 }], notes: part, signature: 'AA==' };
  expect(() => demandPublisher(release, publicKey)).toThrow('не издателем');
});
