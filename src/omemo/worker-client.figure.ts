/*
 * Measures how long the worker takes to seal one key for fifteen devices and to open three hundred
 * archived messages, each beside a baseline of plainer work. Two clients play sender and receiver,
 * and both get a full cache of payload keys before the first measurement. The archive figure
 * passes state through module variables: its baseline writes the messages and the keys needed to
 * open them, and its value then opens the same messages.
 */
import { figure, timed } from '../../bench/figure';
import { bytesToBase64, bytesToHex } from '../common/bytes';
import type { PayloadRef, PeerBundle } from '../common/crypto-requests';
import { bareJid } from '../common/jid';
import { sealOmemoPayload } from '../common/omemo-payload';
import type { OmemoSnapshot } from '../common/omemo-snapshot';
import { watchTasks } from '../platform/testing/watch-tasks';
import { readIndexedSnapshot, writeIndexedSnapshot } from './browser-copies';
import { createWorkerClient } from './worker-client';
import { createWorkerLife } from './worker-life';

const MAMA = bareJid('mama@bench.test');
const PAPA = bareJid('papa@bench.test');
const MESSAGES = 300;
const CACHED_KEYS = 8000;

const DEVICES = Array.from({ length: 15 }, (_, index) => index + 1);

const mama = createWorkerClient();
const papa = createWorkerClient();
let isReady: Promise<void> | undefined;

figure('omemo.seal15', { value: () => measureSealing('duration'), baseline: writeOnce });
figure('omemo.seal15.task', {
  value: () => measureSealing('longestTask'),
  baseline: async () => {
    const record = await storedRecord();
    return timed(() => structuredClone(record));
  },
});

let archive: ArchivedMessage[] = [];
let keysBefore: OmemoSnapshot = {};

// The value reads the `archive` that the baseline fills, so the baseline has to run first; with
// the initial empty array there would be nothing to open.
figure('omemo.archive300', {
  rounds: 3,
  async baseline() {
    await writeArchive();
    const life = createWorkerLife(startWorker);
    // Opening a message uses up its key. This separate worker starts from the keys as they were
    // before the archive, so the same messages can still be opened by `papa` in the value.
    await life.request('loadSnapshot', { snapshot: keysBefore });
    const duration = await timed(async () => {
      for (const { bodyB64, prekey } of archive) {
        const message = { jid: MAMA, deviceId: 1, bodyB64, prekey, snapshotLater: true };
        await life.request('decryptKey', message);
      }
    });
    life.end('measured');
    return duration;
  },
  value: () =>
    timed(() =>
      Promise.all(
        archive.map(({ bodyB64, prekey, payload }) =>
          papa.workerDecryptPayload(PAPA, MAMA, 1, bodyB64, prekey, payload),
        ),
      ),
    ),
});

interface ArchivedMessage {
  bodyB64: string;
  prekey: boolean;
  payload: PayloadRef;
}

async function measureSealing(what: 'duration' | 'longestTask'): Promise<number> {
  await prepare();
  const bundle = await readBundle();
  // All fifteen device numbers get the same bundle, because the sessions are there to be encrypted
  // for and one real receiver is enough.
  await Promise.all(DEVICES.map((id) => mama.workerProcessPreKey(MAMA, PAPA, id, bundle, true)));
  const key = bytesToBase64(crypto.getRandomValues(new Uint8Array(32)));
  const watch = watchTasks();
  const duration = await timed(() =>
    Promise.all([
      ...DEVICES.map((id) => mama.workerEncryptKey(MAMA, PAPA, id, key)),
      mama.workerCachePayloadKey(MAMA, `v2:${key}`, key),
    ]),
  );
  const longestTask = watch.stop();
  return { duration, longestTask }[what];
}

async function writeOnce(): Promise<number> {
  await prepare();
  // Read before the clock starts, so that the baseline times the write alone.
  const record = await storedRecord();
  return timed(() => writeIndexedSnapshot('baseline@bench.test', record));
}

async function storedRecord(): Promise<OmemoSnapshot> {
  const copy = await readIndexedSnapshot(MAMA);
  return 'snap' in copy ? copy.snap : {};
}

async function writeArchive(): Promise<void> {
  await prepare();
  await mama.workerProcessPreKey(MAMA, PAPA, 1, await readBundle(), true);
  // The opening message is decrypted before the snapshot is taken, so `keysBefore` already holds
  // the session that the archive continues.
  const { body, prekey } = await mama.workerEncryptKey(MAMA, PAPA, 1, btoa('opening'));
  await papa.workerDecryptKey(PAPA, MAMA, 1, body, prekey);
  keysBefore = await papa.loadDurableSnapshot(PAPA);
  archive = await Promise.all(
    Array.from({ length: MESSAGES }, async (_, index) => {
      const sealed = sealOmemoPayload(`Сообщение ${index}`);
      const key = bytesToBase64(sealed.keyAndTag);
      const message = await mama.workerEncryptKey(MAMA, PAPA, 1, key);
      const payload = {
        ivB64: bytesToBase64(sealed.iv),
        payloadB64: bytesToBase64(sealed.payload),
        hash: `v2:${key}`,
      };
      return { bodyB64: message.body, prekey: message.prekey, payload };
    }),
  );
}

/** Both accounts have written for years: their caches of payload keys are full. */
function prepare(): Promise<void> {
  // The promise is stored before its work is done, so callers that arrive meanwhile wait for the
  // same preparation instead of starting another.
  isReady ??= (async () => {
    for (const [client, account] of [
      [mama, MAMA],
      [papa, PAPA],
    ] as const) {
      await client.workerEnsureIdentity(account);
      await client.resetWorker();
      const snapshot = await client.loadDurableSnapshot(account);
      // An address is `v2:` with 64 hex digits from 32 random bytes. Its value is the last 32 of
      // another 64 digits, 44 characters once in base64.
      const keycacheOrder = Array.from({ length: CACHED_KEYS }, () => `v2:${randomHex()}`);
      const keycache = Object.fromEntries(
        keycacheOrder.map((address) => [address, btoa(randomHex().slice(32))]),
      );
      await writeIndexedSnapshot(account, { ...snapshot, keycache, keycacheOrder });
    }
  })();
  return isReady;
}

async function readBundle(): Promise<PeerBundle> {
  // The one-time prekey is left out of the result, so the bundle can serve many sessions without
  // spending one.
  const own = await papa.workerGetPublicBundle(PAPA);
  return {
    identityKey: own.identityKeyB64,
    signedPreKey: {
      keyId: own.signedPreKeyId,
      publicKey: own.signedPreKeyPubB64,
      signature: own.signedPreKeySigB64,
    },
  };
}

function randomHex(): string {
  return bytesToHex(crypto.getRandomValues(new Uint8Array(32)));
}

function startWorker(): Worker {
  return new Worker(new URL('../worker/main.ts', import.meta.url), { type: 'module' });
}
