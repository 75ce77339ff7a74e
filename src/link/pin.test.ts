import { beforeEach, expect, it } from 'vitest';
import { storedText } from '../platform/stored-text';
import { formatDeskId, getLinkDeskId, normalizeDeskId } from './desk-id';
import {
  getLinkPin,
  hasLinkPin,
  migrateLegacyLinkPassword,
  ownPinRecord,
  revealLinkPin,
} from './own-pin';
import {
  constantTimeEqual,
  isChallenge,
  makePinRecord,
  parsePinRecord,
  pinProof,
  recordProof,
} from './pin';

const NONCE = 'ab'.repeat(16);
const SALT = '0f'.repeat(16);
const HASH = '1c'.repeat(32);

beforeEach(() => localStorage.clear());

it('lets in whoever knows the PIN, and tells nobody what it is', async () => {
  const text = await makePinRecord('246813');
  const record = parsePinRecord(text);
  if (!record) throw new Error('no record');
  expect(text).not.toContain('246813');
  const challenge = { iter: record.iterations, salt: record.salt, nonce: NONCE };
  const expected = await recordProof(record, NONCE);
  expect(constantTimeEqual(await pinProof('246813', challenge), expected)).toBe(true);
  expect(constantTimeEqual(await pinProof('246814', challenge), expected)).toBe(false);
  expect(constantTimeEqual(expected, `${expected}0`)).toBe(false);
  // Whoever asks for fewer rounds wants to find it out.
  expect([isChallenge(challenge), isChallenge({ ...challenge, iter: 149_999 })]).toEqual([
    true,
    false,
  ]);
});

it.each([
  `pbkdf2$9999$${SALT}$${HASH}`,
  `pbkdf2$150000$${SALT.toUpperCase()}$${HASH}`,
  `pbkdf2$150000$${SALT}$${HASH.slice(2)}`,
  `scrypt$150000$${SALT}$${HASH}`,
  '',
])('takes no damaged record for a PIN: %s', (text) => {
  expect(parsePinRecord(text)).toBeNull();
});

it('makes one PIN for a new computer, however many ask', async () => {
  const [one, other] = await Promise.all([revealLinkPin(), revealLinkPin()]);
  expect(one).toMatch(/^[1-9]\d{7}$/);
  expect([other, getLinkPin()]).toEqual([one, one]);
  expect(Object.values(localStorage).join()).not.toContain(one);
});

it('keeps the PIN of an older version, but not its digits', async () => {
  storedText.write('orvanta.link.password', ' 135790 ');
  await migrateLegacyLinkPassword();
  const record = ownPinRecord();
  const challenge = { iter: record?.iterations ?? 0, salt: record?.salt ?? '', nonce: NONCE };
  expect(await pinProof('135790', challenge)).toBe(record && (await recordProof(record, NONCE)));
  expect(Object.values(localStorage).join()).not.toContain('135790');

  localStorage.clear();
  storedText.write('orvanta.link.password', 'letmein');
  await migrateLegacyLinkPassword();
  expect(hasLinkPin()).toBe(false);
  expect(Object.values(localStorage).join()).not.toContain('letmein');
});

it('reads a number as people write it, and always has the same one', () => {
  expect(normalizeDeskId('123-456 789')).toBe('123456789');
  expect(formatDeskId('123456789')).toBe('123 456 789');
  expect([normalizeDeskId('12345678'), formatDeskId('1234567890')]).toEqual([null, '1234567890']);
  const id = getLinkDeskId();
  expect(id).toMatch(/^[1-9]\d{8}$/);
  expect(getLinkDeskId()).toBe(id);
});
