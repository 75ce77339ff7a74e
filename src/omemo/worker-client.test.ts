/*
 * Drives the worker client with real workers through the ways its keys can be stored: by a host,
 * in the browser alone, and by a phone shell that gains or loses its store. Helpers make devices
 * with fresh accounts, begin sessions between them and write messages whose opening can be put off
 * or repeated. The tests then break something in between, such as a save, a worker or a stored
 * copy, and check which keys survive. Sessions have a direction: `meet` must come before the first
 * `writeTo` from the same sender, while the receiver can reply once it has opened a message.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { androidMembers } from '../bridge/android/members';
import { installSubstitutes } from '../bridge/bridge';
import { startPhone } from '../bridge/testing/phone';
import { bytesToBase64 } from '../common/bytes';
import type { PublicBundle } from '../common/crypto-requests';
import { type BareJid, bareJid } from '../common/jid';
import { sealOmemoPayload } from '../common/omemo-payload';
import { installHostStore, loseKeyCopy, removeHostStore } from './testing/host-store';
import { createWorkerClient } from './worker-client';

type Client = ReturnType<typeof createWorkerClient>;

/**
 * The counter gives each test accounts of its own, so keys left in browser storage by an earlier
 * test are not found again.
 */
let accounts = 0;
const newAccount = () => bareJid(`user${++accounts}@home.test`);

afterEach(() => {
  // A test that fails halfway would otherwise leave its fake timers to the next one.
  vi.useRealTimers();
  removeHostStore();
});

describe('with a host', () => {
  let host: ReturnType<typeof installHostStore>;
  beforeEach(() => {
    host = installHostStore();
  });

  it('uses no key that could not be stored, and opens the same message at the next try', async () => {
    const { mama, papa } = await makeCouple();
    const message = await writeTo(mama, papa, 'Ужин в семь');
    // A copy, so that the later comparison can't be an object compared with itself.
    const stored = structuredClone(host.files.get(papa.account));
    // One failed save must make the opening fail as a whole: no text is handed out, the stored
    // keys stay as they were, and the worker, whose memory may be ahead of the store, is dropped.
    host.failures = 1;
    await expect(message.open()).rejects.toThrow('OMEMO durable store is unavailable');
    expect(host.files.get(papa.account)).toEqual(stored);
    expect(papa.client.isWorkerDead()).toBe(true);

    // The new worker starts from the stored keys, which still include the one for this message.
    // The reply then shows that the session works in both directions.
    expect(await message.open()).toBe('Ужин в семь');
    const reply = await writeTo(papa, mama, 'Иду');
    expect(await reply.open()).toBe('Иду');
  });

  it('stores the keys once for everything that one message changes', async () => {
    const { mama, papa } = await makeCouple();
    const { client, account } = mama;
    const before = host.saves.length;
    // Nothing is awaited between the fifteen encryptions and the cached key, so sixteen requests
    // are under way together and must end in a single save.
    const devices = Array.from({ length: 15 }, () =>
      client.workerEncryptKey(account, papa.account, papa.deviceId, btoa('key')),
    );
    await Promise.all([...devices, client.workerCachePayloadKey(account, 'v2:1', btoa('key'))]);
    expect(host.saves).toHaveLength(before + 1);
    expect(await client.workerGetCachedPayloadKey(account, 'v2:1')).toBe(btoa('key'));
    // Reading a cached key changes nothing and must not cause another save.
    expect(host.saves).toHaveLength(before + 1);
  });

  it.each([
    { place: 'apart from the others', isFull: false },
    { place: 'with the others where the page has no room for them', isFull: true },
  ])('keeps thousands of payload keys $place, over a restart', async ({ isFull }) => {
    const { account, client } = await makeDevice();
    const put = vi.spyOn(IDBObjectStore.prototype, 'put');
    // With `put` throwing, IndexedDB can't take the payload keys, and they have to stay in the
    // host's file.
    if (isFull) {
      put.mockImplementation(() => {
        throw new DOMException('full', 'QuotaExceededError');
      });
    }
    // `to` is excluded: the first call below adds 0 to 1199, the second just 1200.
    const add = (from: number, to: number) =>
      Promise.all(
        Array.from({ length: to - from }, (_, index) =>
          client.workerCachePayloadKey(account, `v2:${from + index}`, btoa(`${from + index}`), 'm'),
        ),
      );
    await add(0, 1200);
    await add(1200, 1201);
    const stored = host.files.get(account)?.keycacheOrder ?? [];
    // A full page leaves 1201 addresses in the host's file. Otherwise part of them has moved out
    // and at most 1200 remain, but the newest is in the file either way.
    expect(stored.length > 1200).toBe(isFull);
    expect(stored.at(-1)).toBe('v2:1200');
    await client.resetWorker();

    const nextStart = createWorkerClient();
    // Both ends, the middle and the late single key are read, so a gap between the two places
    // would show.
    for (const index of [0, 600, 1199, 1200]) {
      const kept = nextStart.workerGetCachedPayloadKey(account, `v2:${index}`, 'm');
      expect(await kept).toBe(btoa(`${index}`));
    }
    // Key 0 was cached with `m`. Asking for it with a different last argument counts as a repeated
    // message and is rejected.
    const repeated = nextStart.workerGetCachedPayloadKey(account, 'v2:0', 'another');
    await expect(repeated).rejects.toThrow('RepeatedMessage');
    await nextStart.workerCachePayloadKey(account, 'v2:next', btoa('next'));
    put.mockRestore();
    const backup = await createWorkerClient().exportIdentitySnapshot(account);
    // Numbers 0 to 1200 make 1201 keys, and `v2:next` is one more. The backup must gather them
    // wherever they lie, with no duplicates in the order.
    expect(backup?.keycacheOrder).toHaveLength(1202);
    expect(Object.keys(backup?.keycache ?? {})).toHaveLength(1202);
  });

  it('survives a hanging worker, two resets in a row and a change of account', async () => {
    const mama = newAccount();
    const papa = newAccount();
    const { client, hang } = makeClientThatHangs();
    await client.workerEnsureIdentity(mama);
    const mamasKeys = host.files.get(mama)?.identityKeyPair;
    await client.resetWorker();

    // Set before the requests, since it is the next worker start that takes the silent program.
    const isHanging = hang();
    const hanging = [client.workerGetPublicBundle(mama), client.workerGetFingerprint(mama)];
    // The expectations are attached before the resets, so the rejections already have a handler
    // when they come.
    const failures = hanging.map((operation) => expect(operation).rejects.toThrow('OMEMO worker'));
    await isHanging;
    // Neither reset is awaited before the other account is asked for, which puts the change of
    // account right behind them. The keys compared at the end show whether one account's identity
    // leaked into the other's file.
    const resets = [client.resetWorker(), client.resetWorker()];
    const fingerprint =
      (await client.workerEnsureIdentity(papa)) && client.workerGetFingerprint(papa);
    await Promise.all([...failures, ...resets, fingerprint]);

    expect(host.files.get(papa)?.identityKeyPair).not.toEqual(mamasKeys);
    expect(host.files.get(mama)?.identityKeyPair).toEqual(mamasKeys);
  });

  it('ends a worker that does not answer in time, and what was queued behind', async () => {
    const account = newAccount();
    const { client, hang } = makeClientThatHangs();
    hang();
    // Just these two functions are replaced; worker messages keep arriving in real time.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const ping = client.workerPing();
    // A waiting timer shows that the request's time limit is running; moving the clock earlier
    // would not end it.
    await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
    vi.advanceTimersByTime(5000);
    // A ping turns its timeout into `false`, while the other operations below reject.
    expect(await ping).toBe(false);
    expect(client.isWorkerDead()).toBe(true);

    // The first silent worker used up the earlier `hang()`, so the next start needs another.
    hang();
    const first = client.workerEnsureIdentity(account);
    const other = client.workerEnsureIdentity(newAccount());
    await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
    vi.advanceTimersByTime(15_000);
    await expect(first).rejects.toThrow('omemo worker timeout 15000ms op=loadSnapshot');
    // The second request was still queued, so it is cancelled together with the worker instead of
    // waiting out 15 seconds of its own. The next call gets a working program again.
    await expect(other).rejects.toThrow('OMEMO worker operation was cancelled');
    vi.useRealTimers();
    expect(await client.workerEnsureIdentity(account)).toHaveProperty('deviceId');
  });

  it('lets a slow line bring the worker in its own time', async () => {
    // One end of a message channel stands in for the worker, so the test decides when it answers.
    // A port has no `terminate`, hence the empty one.
    const line = new MessageChannel();
    const startWorker = () => Object.assign(line.port1, { terminate() {} }) as unknown as Worker;
    const client = createWorkerClient({ startWorker });
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const ping = client.workerPing();
    // Resolves with the first message the client posts, which it sends before the worker has
    // reported ready.
    const asked = new Promise((resolve) => {
      line.port2.onmessage = resolve;
    });
    await asked;
    // Sixty seconds is far beyond the 5 seconds allowed for a ping, yet the ping must survive: its
    // limit may not count while the worker is still loading.
    vi.advanceTimersByTime(60_000);
    vi.useRealTimers();
    // Id 0 reports that the worker has started; id 1 answers the ping.
    line.port2.postMessage({ id: 0, ok: true });
    line.port2.postMessage({ id: 1, ok: true, result: 'pong' });
    expect(await ping).toBe(true);
  });

  it('carries the keys of a backup over to a new device', async () => {
    const { mama, papa } = await makeCouple();
    await (await writeTo(mama, papa, 'Переезжаем')).open();
    const backup = await mama.client.exportIdentitySnapshot(mama.account);
    // The same account and device number with another client: to its contacts this is still the
    // same device.
    const restored = { ...mama, client: createWorkerClient() };
    const anna = await makeDevice();
    await meet(anna, mama);
    // Both messages are encrypted now, while the old computer still has its keys, and opened after
    // the restore. One uses a session that the backup knows; the other begins with a session made
    // after the backup.
    const meanwhile = [
      await writeTo(papa, restored, 'Счастливого пути'),
      await writeTo(anna, restored, 'Это Анна'),
    ];
    // The worker is stopped first, then the host's file and the further copy are removed. The
    // `null` below proves that nothing is left to fall back on, so what follows comes from the
    // backup.
    await mama.client.resetWorker();
    host.files.delete(mama.account);
    await loseKeyCopy(mama.account);
    expect(await restored.client.exportIdentitySnapshot(mama.account)).toBeNull();
    await expect(restored.client.restoreIdentitySnapshot(mama.account, {})).rejects.toThrow(
      'OMEMO restore has no valid identity',
    );
    expect(await restored.client.restoreIdentitySnapshot(mama.account, backup ?? {})).toBe(true);
    const bundle = await restored.client.workerGetPublicBundle(mama.account);
    expect(bundle).toMatchObject(identityIn(await mama.client.workerGetPublicBundle(mama.account)));
    for (const { open } of meanwhile) {
      await expect(open()).resolves.toMatch(/пути|Анна/);
      // Opening uses up the message key, so a second try has to fail after a restore too.
      await expect(open()).rejects.toThrow();
    }
    // The old sessions have gone on without this device.
    await expect(writeTo(restored, papa, 'Новый ноутбук')).rejects.toThrow('NoSession');
    await meet(restored, papa);
    expect(await (await writeTo(restored, papa, 'Новый ноутбук')).open()).toBe('Новый ноутбук');
  });

  it('keeps the keys that people know a computer by, unless they are damaged', async () => {
    const [mama, other] = [await makeDevice(), await makeDevice()];
    const backup = (await other.client.exportIdentitySnapshot(other.account)) ?? {};
    const before = await mama.client.workerGetPublicBundle(mama.account);
    // A sound identity wins over the backup: the call answers `false` and the public bundle stays
    // the same.
    expect(await mama.client.restoreIdentitySnapshot(mama.account, backup)).toBe(false);
    expect(await mama.client.workerGetPublicBundle(mama.account)).toEqual(before);
    // A refusal by the host alone is not enough to replace the keys, because the other copy still
    // exists.
    host.refusal = 'OMEMO_STORE_INVALID: cut';
    expect(await mama.client.restoreIdentitySnapshot(mama.account, backup)).toBe(false);
    expect(await mama.client.workerGetPublicBundle(mama.account)).toEqual(before);
    // With the worker stopped, the copy lost and the host refusing its file, no source of the old
    // identity remains. Now the backup is taken, and the device number becomes that of `other`.
    await mama.client.resetWorker();
    await loseKeyCopy(mama.account);
    host.refusal = 'OMEMO_STORE_INVALID: cut';
    expect(await mama.client.restoreIdentitySnapshot(mama.account, backup)).toBe(true);
    const { deviceId } = await mama.client.workerGetPublicBundle(mama.account);
    expect(deviceId).toBe(other.deviceId);
  });
});

describe('in a browser', () => {
  it('keeps a second tab away from the keys until the first has left', async () => {
    const account = newAccount();
    const firstTab = createWorkerClient();
    const secondTab = createWorkerClient();
    const identity = await firstTab.workerEnsureIdentity(account);
    const refused = secondTab.workerEnsureIdentity(account);
    await expect(refused).rejects.toThrow('OMEMO_BROWSER_ACCOUNT_IN_USE');
    // Resetting the worker gives the account up, and the second tab then finds the same identity
    // instead of making a new one.
    await firstTab.resetWorker();
    expect(await secondTab.workerEnsureIdentity(account)).toEqual(identity);
    // Moving to another account gives up the former one as well, without a reset.
    await secondTab.workerEnsureIdentity(newAccount());
    expect(await firstTab.workerEnsureIdentity(account)).toEqual(identity);
  });

  it('leaves nothing of the keys from before where the restored ones can not be written', async () => {
    const [mama, other] = [await makeDevice(), await makeDevice()];
    const backup = (await other.client.exportIdentitySnapshot(other.account)) ?? {};
    // Each write to IndexedDB fails during the restore, which must succeed all the same.
    const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
      throw new DOMException('full', 'QuotaExceededError');
    });
    try {
      expect(await mama.client.restoreIdentitySnapshot(mama.account, backup)).toBe(true);
    } finally {
      // Restored even after a failed expectation, as `afterEach` doesn't undo this spy.
      put.mockRestore();
    }
    await mama.client.resetWorker();
    // A fresh client has no memory of the restore. Finding the number of `other` shows that the
    // older keys did not come back from storage.
    const { deviceId } = await createWorkerClient().workerEnsureIdentity(mama.account);
    expect(deviceId).toBe(other.deviceId);
  });
});

interface Device {
  account: BareJid;
  deviceId: number;
  client: Client;
}

async function makeDevice(): Promise<Device> {
  const account = newAccount();
  const client = createWorkerClient();
  const { deviceId } = await client.workerEnsureIdentity(account);
  return { account, deviceId, client };
}

async function makeCouple() {
  const [mama, papa] = [await makeDevice(), await makeDevice()];
  await meet(mama, papa);
  return { mama, papa };
}

/**
 * Leaves the prekeys out of the comparison, as they may differ while the identity is the same.
 */
function identityIn({ deviceId, registrationId, identityKeyB64 }: PublicBundle) {
  return { deviceId, registrationId, identityKeyB64 };
}

/** The first begins a session with the second. */
async function meet(mama: Device, papa: Device): Promise<void> {
  const bundle = await papa.client.workerGetPublicBundle(papa.account);
  // An empty list gives `undefined`, and the session is then begun without a one-time prekey.
  const [preKey] = bundle.preKeys;
  await mama.client.workerProcessPreKey(mama.account, papa.account, papa.deviceId, {
    identityKey: bundle.identityKeyB64,
    signedPreKey: {
      keyId: bundle.signedPreKeyId,
      publicKey: bundle.signedPreKeyPubB64,
      signature: bundle.signedPreKeySigB64,
    },
    preKey: preKey && { keyId: preKey.id, publicKey: preKey.pubB64 },
  });
}

/**
 * Seals and encrypts at once but leaves decryption to `open`, which asks the receiver's client at
 * each call. A test can therefore change the receiver in between or open the same message twice.
 */
async function writeTo(from: Device, to: Device, text: string) {
  const sealed = sealOmemoPayload(text);
  const key = bytesToBase64(sealed.keyAndTag);
  const { account, client, deviceId } = from;
  const { body, prekey } = await client.workerEncryptKey(account, to.account, to.deviceId, key);
  // The hash is made from the text, so two messages with equal text carry the same one.
  const payload = {
    ivB64: bytesToBase64(sealed.iv),
    payloadB64: bytesToBase64(sealed.payload),
    hash: `v2:${text}`,
  };
  const open = async () =>
    (await to.client.workerDecryptPayload(to.account, account, deviceId, body, prekey, payload))
      .text;
  return { open };
}

/** After `hang()`, which resolves at its start, the next worker takes every request in silence. */
function makeClientThatHangs() {
  // Both a switch and a callback: while it is set, the next start takes the silent program,
  // reports that and clears it. One `hang()` thus spoils one worker.
  let noteHanging: (() => void) | null = null;
  // Reports ready like a real worker and then ignores what it is sent, so requests run into their
  // time limit and not into a failed start.
  const program = 'onmessage = () => {}; postMessage({ id: 0, ok: true });';
  const silent = URL.createObjectURL(new Blob([program], { type: 'text/javascript' }));
  const client = createWorkerClient({
    startWorker() {
      const url = noteHanging ? silent : new URL('../worker/main.ts', import.meta.url);
      noteHanging?.();
      noteHanging = null;
      return new Worker(url, { type: 'module' });
    },
  });
  return {
    client,
    // The promise runs its function immediately, so the switch is set when `hang()` returns, even
    // if nobody awaits it.
    hang: () =>
      new Promise<void>((resolve) => {
        noteHanging = resolve;
      }),
  };
}

it('hands the keys over to a phone that has learned to keep them', async () => {
  const account = newAccount();
  // Lives outside `startIn`, so what the plugin saved is still there at the next start.
  const files = new Map<string, object>();
  const OmemoStore = {
    load: (request: { account: string }) => ({
      ok: true,
      snapshot: files.get(request.account) ?? null,
    }),
    save(request: { account: string; snapshot: object }) {
      files.set(request.account, request.snapshot);
      return { ok: true };
    },
  };
  let starts = 0;
  /** Starts the application in a shell, which has the plugin or not. Nothing from before is lost. */
  async function startIn(plugins: Parameters<typeof startPhone>[0]) {
    const { stop } = startPhone(plugins);
    installSubstitutes(androidMembers());
    const client = createWorkerClient();
    await client.workerEnsureIdentity(account);
    // Each start looks for the keys of those before it and then adds its own: the third start
    // checks 0 and 1 and writes 2.
    for (let earlier = 0; earlier < starts; earlier++) {
      expect(await client.workerGetCachedPayloadKey(account, `v2:${earlier}`)).toBe(btoa('key'));
    }
    await client.workerCachePayloadKey(account, `v2:${starts}`, btoa('key'));
    starts++;
    const fingerprint = await client.workerGetFingerprint(account);
    await client.resetWorker();
    stop();
    return fingerprint;
  }

  const fingerprint = await startIn({});
  expect(files.size).toBe(0);
  // The keys must move both ways. The start without the plugin has to find keys 1 and 2, written
  // while it was there, and the last start has to find key 3, written without it.
  for (const plugins of [{ OmemoStore }, { OmemoStore }, {}, { OmemoStore }]) {
    expect(await startIn(plugins)).toEqual(fingerprint);
  }
  // Saves are filed by account, so repeated saves replace one entry.
  expect(files.size).toBe(1);
});
