/*
 * Checks how the key store members treat what goes to the phone and what comes back. A fake plugin
 * gives one fixed answer to loads and saves alike and records their options, so a test can see
 * both the result and whether the phone was asked at all. Each test's phone is stopped afterwards
 * through a shared variable.
 */
import { afterEach, expect, it } from 'vitest';
import { bytesToBase64 } from '../../common/bytes';
import { startPhone } from '../testing/phone';
import { nativeOmemoLoad, nativeOmemoSave, omemoMembers } from './omemo';

const MAMA = 'mama@household.test';
const key = (length: number) => bytesToBase64(new Uint8Array(length).fill(5));
const snapshot = {
  identityKeyPair: { pubKey: key(33), privKey: key(32) },
  deviceId: 7,
  __seq: 3,
  'session:papa@household.test.1': 'secret',
};

let stop = () => {};
afterEach(() => stop());

/** A phone whose key store gives this answer to every call, and notes the calls. */
function answerWith(answer: unknown) {
  const calls: unknown[] = [];
  const reply = (options: unknown) => {
    calls.push(options);
    // An error is thrown instead of returned, which leads to the general load or save failure; its
    // own message doesn't reach the answer.
    if (answer instanceof Error) throw answer;
    return answer;
  };
  stop = startPhone({ OmemoStore: { load: reply, save: reply } }).stop;
  return calls;
}

it('offers no members where the shell has no store', async () => {
  expect(omemoMembers()).toEqual({});
  stop = startPhone({}).stop;
  expect(omemoMembers()).toEqual({});
  expect(await nativeOmemoLoad(MAMA)).toMatchObject({ ok: false, error: 'OMEMO_UNAVAILABLE' });
  expect(await nativeOmemoSave(MAMA, snapshot)).toEqual({ ok: false, error: 'OMEMO_UNAVAILABLE' });
});

it('saves the keys as they were when it was asked, and logs none of them', async () => {
  const Runtime = (globalThis as { Capacitor?: { isLoggingEnabled?: boolean } }).Capacitor;
  if (Runtime) Runtime.isLoggingEnabled = true;
  const calls = answerWith({ ok: true, path: '/keys', bytes: 12 });
  const changing = { ...snapshot };
  const saving = nativeOmemoSave(` ${MAMA.toUpperCase()} `, changing);
  // The save copies the record before it first waits, so this change comes too late: the phone
  // still gets device 7. The account arrives trimmed and in lower case.
  changing.deviceId = 8;
  expect(await saving).toEqual({ ok: true, path: '/keys', bytes: 12 });
  expect(calls).toEqual([{ account: MAMA, snapshot }]);
  expect(Runtime?.isLoggingEnabled).toBe(false);
});

it('asks the phone nothing for what is no account or no key store', async () => {
  const calls = answerWith({ ok: true, snapshot: null });
  // The longest account allowed has 3071 characters, so 3072 are refused here and 3071 pass at the
  // end of this test. U+0085 isn't white space to a JavaScript pattern; the range of control
  // characters catches it.
  for (const account of ['', 'a b@home', 'a@home/phone', 'a\u0085@home', 'a'.repeat(3072)]) {
    const error = 'OMEMO_INVALID_ACCOUNT';
    expect(await nativeOmemoLoad(account)).toEqual({ ok: false, snapshot: null, error });
    expect(await nativeOmemoSave(account, snapshot)).toEqual({ ok: false, error });
  }
  // Without its count the first record below is refused. The undefined and NaN values are refused
  // because JSON would drop the one and turn the other into null.
  const { identityKeyPair, __seq, ...rest } = snapshot;
  const wrong = [
    { ...rest, identityKeyPair },
    { ...snapshot, deviceId: 0 },
    { ...snapshot, identityKeyPair: { ...identityKeyPair, privKey: key(33) } },
    { ...snapshot, restoredAt: undefined },
    { ...snapshot, restoredAt: Number.NaN },
  ];
  for (const record of wrong) {
    const error = 'OMEMO_INVALID_SNAPSHOT';
    expect(await nativeOmemoSave(MAMA, record)).toEqual({ ok: false, error });
  }
  expect(calls).toEqual([]);
  expect(await nativeOmemoLoad('a'.repeat(3071))).toEqual({ ok: true, snapshot: null });
});

it.each([
  [new Error('gone'), 'OMEMO_NATIVE_LOAD_FAILED', 'OMEMO_NATIVE_SAVE_FAILED'],
  [null, 'OMEMO_INVALID_RESPONSE'],
  [{ ok: 1, snapshot: null }, 'OMEMO_INVALID_RESPONSE'],
  [{ ok: true, snapshot: {}, bytes: 1.5 }, 'OMEMO_INVALID_RESPONSE'],
  [{ ok: true, bytes: -1 }, 'OMEMO_INVALID_RESPONSE'],
  [{ ok: false, error: 'EIO' }, 'OMEMO_NATIVE_ERROR'],
  [{ ok: false, error: 'OMEMO_STORE_INVALID' }, 'OMEMO_STORE_INVALID'],
])('takes %j for a refusal', async (answer, loadError, saveError = loadError) => {
  answerWith(answer);
  const failure = { ok: false, error: loadError };
  expect(await nativeOmemoLoad(MAMA)).toEqual({ ...failure, snapshot: null });
  expect(await nativeOmemoSave(MAMA, snapshot)).toEqual({ ...failure, error: saveError });
});
