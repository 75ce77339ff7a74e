import { afterEach, expect, it, vi } from 'vitest';
import { base64ToBytes, bytesToBase64, utf8ToBase64 } from '../common/bytes';
import { OF_CONTROL, OF_MOMENT } from '../common/crypto-requests';
import { sealOmemoPayload } from '../common/omemo-payload';
import { isDeviceId, type OmemoSnapshot } from '../common/omemo-snapshot';
import { WorkerKeyStore } from './key-store';
import { createRequestHandler } from './operations';
import { MAX_CACHED_KEYS, MAX_KEYS_OF_MOMENTS } from './payload-key-cache';
import { readPreKeyMessage, writePreKeyMessage } from './signal/wire';
import { makeOwnDevice, type Sent } from './testing/devices';

const MAMA = 'mama@household.test';
const PAPA = 'papa@household.test';
const ANNA = 'anna@household.test';
const MAMAS_DEVICE = { jid: MAMA, deviceId: 7 };
const DAY_MS = 24 * 60 * 60_000;

afterEach(() => {
  vi.useRealTimers();
});

it('makes all keys of an account once, and later only the used one-time keys', async () => {
  const { ask } = await makeOwnDevice(MAMA, PAPA);
  const first = structuredClone(ask('dumpSnapshot', {}));
  expect(isDeviceId(first.deviceId)).toBe(true);
  expect(first.preKeyIds).toEqual(Array.from({ length: 20 }, (_, index) => index + 1));
  expect(first.nextPreKeyId).toBe(21);

  ask('ensureIdentity', {});
  expect(ask('dumpSnapshot', {})).toEqual(first);

  const { 'prekey:7': _used, ...rest } = first;
  ask('loadSnapshot', { snapshot: { ...rest, registrationId: 0, 'devices:x': [1] } });
  expect(ask('ensureIdentity', {}).registrationId).toBe(0);
  const next = ask('dumpSnapshot', {});
  expect(next.preKeyIds).toEqual([1, 2, 3, 4, 5, 6, ...range(8, 20), 21]);
  expect(next).not.toHaveProperty('devices:x');

  ask('loadSnapshot', { snapshot: { ...first, preKeyIds: [5, 9], nextPreKeyId: undefined } });
  ask('ensureIdentity', {});
  expect(ask('dumpSnapshot', {}).preKeyIds).toEqual([5, 9, ...range(10, 27)]);
});

it('leaves no trace of a message that does not open, and then opens the genuine one', async () => {
  const { mama, papa } = await makeCouple();
  const sealed = sealOmemoPayload('Ужин в семь \n \t');
  const { body: bodyB64, prekey } = mama.ask('encryptKey', {
    jid: PAPA,
    deviceId: 7,
    keyB64: bytesToBase64(sealed.keyAndTag),
  });
  const open = (payload: Uint8Array, hash = 'v2:1') =>
    papa.ask('decryptPayload', {
      ...MAMAS_DEVICE,
      bodyB64,
      prekey,
      payload: { ivB64: bytesToBase64(sealed.iv), payloadB64: bytesToBase64(payload), hash },
    });
  const before = structuredClone(papa.ask('dumpSnapshot', {}));
  const flipped = sealed.payload.with(0, Number(sealed.payload[0]) ^ 1);
  expect(() => open(flipped)).toThrow();
  expect(() => open(sealed.payload, '')).toThrow('OMEMO payload cache address is missing');
  expect(papa.ask('dumpSnapshot', {})).toEqual(before);

  expect(open(sealed.payload).text).toBe('Ужин в семь \n');
  expect(papa.ask('getCachedPayloadKey', { hash: 'v2:1' })).toBe(bytesToBase64(sealed.keyAndTag));
});

it('refuses another identity key for a known device, whichever way it comes', async () => {
  const { mama, papa } = await makeCouple();
  await papa.read(await mama.write('hello'));
  const stranger = await makeOwnDevice(MAMA, PAPA);
  await stranger.meet(await papa.bundle());
  const before = structuredClone(papa.ask('dumpSnapshot', {}));
  const { bodyB64 } = await stranger.write('It is me, mama');
  const attempts = [papa.meet(await stranger.bundle()), papa.read({ bodyB64, prekey: true })];
  for (const attempt of attempts) await expect(attempt).rejects.toThrow('OMEMO_IDENTITY_CHANGED');
  expect(papa.ask('dumpSnapshot', {})).toEqual(before);
  expect(await papa.read(await mama.write('Still me'))).toBe('Still me');
});

it('refuses a bundle whose signed key was exchanged, or with a key that is none', async () => {
  const { mama, papa } = await makeCouple();
  const bundle = await papa.bundle();
  const other = await mama.bundle();
  const { signedPreKey, preKey } = bundle;
  const { publicKey } = other.signedPreKey;
  const exchanged = { ...bundle, signedPreKey: { ...signedPreKey, publicKey } };
  const broken = { ...bundle, preKey: { keyId: 1, publicKey: `AAAA${preKey?.publicKey}` } };
  for (const forged of [exchanged, broken]) {
    await expect(mama.meet(forged)).rejects.toThrow('InvalidBundle');
  }
});

it('lets nobody start a conversation anew with its old first message', async () => {
  const mama = await makeOwnDevice(MAMA, PAPA);
  const papa = await makeOwnDevice(PAPA, MAMA);
  // The server can hold back the one-time keys, and then nothing in the message is used up.
  await mama.meet(await papa.bundle({ withoutPreKey: true }));
  const first = await mama.write('0');
  await papa.read(first);
  const message = readPreKeyMessage(base64ToBytes(first.bodyB64));
  // The highest bit of a key counts for nothing, so this is the same key in other words.
  message.baseKey[32] = Number(message.baseKey[32]) | 0x80;
  const respelt = { ...first, bodyB64: bytesToBase64(writePreKeyMessage(message)) };
  for (const turn of range(1, 25)) {
    await mama.read(await papa.write(`papa ${turn}`));
    await papa.read(await mama.write(`mama ${turn}`));
  }
  for (const again of [first, respelt]) await expect(papa.read(again)).rejects.toThrow();
  expect(await mama.read(await papa.write('still here'))).toBe('still here');
});

it('opens the first messages of two people who picked the same one-time key, each once', async () => {
  const { mama, papa } = await makeCouple();
  const bundle = await papa.bundle();
  const anna = await makeOwnDevice(ANNA, PAPA);
  await anna.meet(bundle);
  const fromMama = await mama.write('hello');
  const fromAnna = await anna.write('hi');
  const open = (jid: string, { bodyB64, prekey }: Sent) =>
    papa.ask('decryptKey', { jid, deviceId: 7, bodyB64, prekey }).keyB64;
  expect(open(MAMA, fromMama)).toBe(utf8ToBase64('hello'));
  expect(open(ANNA, fromAnna)).toBe(utf8ToBase64('hi'));

  expect((await papa.bundle()).preKey?.keyId).not.toBe(bundle.preKey?.keyId);
  papa.ask('removeSession', { jid: ANNA, deviceId: 7 });
  expect(() => open(ANNA, fromAnna)).toThrow('used up');
});

it('forgets a used one-time key after some days, also one whose time nobody noted', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { mama, papa } = await makeCouple();
  const anna = await makeOwnDevice(ANNA, PAPA);
  await anna.meet(await papa.bundle());
  const late = await anna.write('hi');
  await papa.read(await mama.write('hello'));
  const { usedPreKeys = [], ...rest } = papa.ask('dumpSnapshot', {});
  const untimed = usedPreKeys.map(({ usedAt: _, ...preKey }) => preKey);
  papa.ask('loadSnapshot', { snapshot: { ...rest, usedPreKeys: untimed } });

  const used = () => papa.ask('dumpSnapshot', {}).usedPreKeys;
  expect(used()).toHaveLength(1);
  vi.advanceTimersByTime(6 * DAY_MS);
  expect(used()).toHaveLength(1);
  vi.advanceTimersByTime(DAY_MS);
  expect(used()).toEqual([]);
  const message = { jid: ANNA, deviceId: 7, ...late };
  expect(() => papa.ask('decryptKey', message)).toThrow('used up');
});

it('does without up to 2000 messages, and says when there are more', async () => {
  const { mama, papa } = await makeCouple();
  await papa.read(await mama.write('0'));
  for (let lost = 0; lost < 2000; lost++) await mama.write('lost');
  const reachable = await mama.write('here');
  await mama.write('lost');
  const tooFar = await mama.write('too far');
  await expect(papa.read(tooFar)).rejects.toThrow('Over 2000 messages into the future');
  expect(await papa.read(reachable)).toBe('here');
  expect(await papa.read(tooFar)).toBe('too far');
  const record = String(papa.ask('dumpSnapshot', {})[`session:${MAMA}.7`]);
  expect(JSON.parse(record)[0].ratchet.receiving[0].skipped).toHaveLength(2000);
});

it('keeps the newest payload keys', () => {
  const cache = Object.fromEntries(range(1, MAX_CACHED_KEYS).map((id) => [`v2:${id}`, 'old']));
  const snapshot: OmemoSnapshot = { keycache: cache, keycacheOrder: Object.keys(cache) };
  const answer = createRequestHandler();
  const put = (hash: string) => answer({ id: 1, op: 'putCachedPayloadKey', hash, keyB64: 'new' });
  const get = (hash: string) => answer({ id: 1, op: 'getCachedPayloadKey', hash });
  answer({ id: 1, op: 'loadSnapshot', snapshot });
  put('v2:1');
  put('v2:new');
  expect([get('v2:1'), get('v2:2'), get('v2:new')]).toMatchObject([
    { result: null },
    { result: 'old' },
    { result: 'new' },
  ]);
});

it('keeps the keys of texts, however often a place is told', () => {
  const answer = createRequestHandler();
  const put = (hash: string, messageId: string) =>
    answer({ id: 1, op: 'putCachedPayloadKey', hash, messageId, keyB64: hash });
  const get = (hash: string, messageId: string) =>
    answer({ id: 1, op: 'getCachedPayloadKey', hash, messageId });
  for (const id of range(1, MAX_CACHED_KEYS - MAX_KEYS_OF_MOMENTS)) put(`text ${id}`, `m${id}`);
  for (const id of range(1, 2 * MAX_KEYS_OF_MOMENTS)) put(`place ${id}`, OF_MOMENT);
  const last = `place ${2 * MAX_KEYS_OF_MOMENTS}`;
  expect([get('text 1', 'm1'), get('place 1', OF_MOMENT), get(last, OF_MOMENT)]).toMatchObject([
    { result: 'text 1' },
    { result: null },
    { result: last },
  ]);
});

it('lets go of old places before old texts also when nobody tells places any more', () => {
  const answer = createRequestHandler();
  const put = (hash: string, messageId: string) =>
    answer({ id: 1, op: 'putCachedPayloadKey', hash, messageId, keyB64: hash });
  put('text 1', 'm1');
  for (const id of range(2, MAX_CACHED_KEYS)) put(`place ${id}`, OF_MOMENT);
  put('text 2', 'm2');
  const known = { op: 'getCachedPayloadKey', hash: 'text 1', messageId: 'm1' } as const;
  expect(answer({ id: 1, ...known })).toMatchObject({ result: 'text 1' });
});

it('opens no text with the key of a control, and controls also with keys that older versions have kept', () => {
  const answer = createRequestHandler();
  const control = `id${OF_CONTROL}`;
  const isOpened = (keptFor: string, messageId: string) => {
    answer({ id: 1, op: 'putCachedPayloadKey', hash: keptFor, messageId: keptFor, keyB64: 'key' });
    return answer({ id: 1, op: 'getCachedPayloadKey', hash: keptFor, messageId }).ok;
  };
  expect(isOpened(control, 'id')).toBe(false);
  expect([isOpened(control, control), isOpened('id', control)]).toEqual([true, true]);
});

it('drops no texts for the places that a restart has brought back', () => {
  const answer = createRequestHandler();
  const texts = range(1, MAX_CACHED_KEYS - MAX_KEYS_OF_MOMENTS).map((id) => `text ${id}`);
  const places = range(1, 1.5 * MAX_KEYS_OF_MOMENTS).map((id) => `place ${id}`);
  const keycacheOrder = [...texts, ...places];
  const keycache = Object.fromEntries(keycacheOrder.map((hash) => [hash, hash]));
  const keycacheIds = Object.fromEntries(places.map((hash) => [hash, OF_MOMENT]));
  answer({ id: 1, op: 'loadSnapshot', snapshot: { keycache, keycacheIds, keycacheOrder } });
  answer({ id: 1, op: 'putCachedPayloadKey', hash: 'new', messageId: 'm', keyB64: 'new' });
  const known = { op: 'getCachedPayloadKey', hash: 'text 1', messageId: 'm1' } as const;
  expect(answer({ id: 1, ...known })).toMatchObject({ result: 'text 1' });
});

it('tells the devices of one JID from those of a longer one', () => {
  const store = new WorkerKeyStore();
  const others = { 'session:mama@home.example.7': 'b', 'session:mama@home.07': 'c' };
  store.loadSnapshot({ 'session:mama@home.7': 'a', ...others });
  store.removeAllSessions('mama@home');
  expect(store.dumpSnapshot()).toEqual(others);
});

async function makeCouple() {
  const mama = await makeOwnDevice(MAMA, PAPA);
  const papa = await makeOwnDevice(PAPA, MAMA);
  await mama.meet(await papa.bundle());
  return { mama, papa };
}

function range(first: number, last: number): number[] {
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}
