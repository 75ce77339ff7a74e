import { expect, it } from 'vitest';
import { bareJid } from '../common/jid';
import { createPinThrottle } from './pin-throttle';

const MINUTE_MS = 60_000;
const evil = bareJid('evil@household.test');
const papa = bareJid('papa@household.test');

function makeThrottle() {
  let now = 5_000;
  const throttle = createPinThrottle(() => now);
  return { ...throttle, pass: throttle.pass, skip: (ms: number) => (now += ms) };
}

it('locks somebody out who guesses, each time for longer, and nobody else', () => {
  const { fail, wait, pass, skip } = makeThrottle();
  const guess = () => Array.from({ length: 5 }, () => fail(evil)?.ms ?? 0);
  for (const ms of [30_000, 120_000, 600_000, 600_000]) {
    expect(guess()).toEqual([0, 0, 0, 0, ms]);
    expect([wait(evil), wait(papa)]).toEqual([ms, 0]);
    skip(ms);
    expect(wait(evil)).toBe(0);
  }
  pass(evil);
  expect(guess()).toEqual([0, 0, 0, 0, 30_000]);
  skip(61 * MINUTE_MS);
  expect(guess().at(-1)).toBe(30_000);
});

it('locks all out when many guess, until the time is over', () => {
  const { fail, wait, skip } = makeThrottle();
  for (let one = 0; one < 19; one++) expect(fail(bareJid(`${one}@household.test`))).toBeNull();
  expect(fail(evil)).toEqual({ ms: 10 * MINUTE_MS, isForAll: true });
  expect(wait(papa)).toBe(10 * MINUTE_MS);
  skip(10 * MINUTE_MS);
  expect(wait(papa)).toBe(0);
});
