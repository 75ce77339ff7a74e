/*
 * Drives the key store's load, save and set-aside handlers against real files in a temporary
 * folder and compares their answers, often down to the error text. A host that is kept remembers
 * what it last read or wrote, while each new host has nothing but the disk to go by, so some cases
 * are put to both. Snapshots share one identity key pair and device id unless a test overrides
 * them.
 */
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { makeIdentity } from './identity.fixture';
import { createOmemoStore } from './omemo-store';

const MAMA = 'mama@household.test';
const INVALID = 'OMEMO_STORE_INVALID: ';
const CONFLICT = 'OMEMO_STORE_REVISION_CONFLICT: ';

let folder: string;
let path: string;
beforeEach(() => {
  // The folder itself doesn't exist yet, so the first save has to create it. Its parent is what
  // mkdtempSync made, which is why the cleanup removes one level up.
  folder = join(mkdtempSync(join(tmpdir(), 'omemo-')), 'RuredazIdar');
  path = join(folder, 'omemo', `${MAMA}.json`);
});
afterEach(() => rmSync(join(folder, '..'), { recursive: true, force: true }));

/** A host that has just started. */
const start = () => createOmemoStore({ folder, log: vi.fn() }).handlers;

const { pubKey, privKey } = makeIdentity();

function snapshot(revision: number, changes: object = {}) {
  const identityKeyPair = { pubKey, privKey };
  return { identityKeyPair, deviceId: 42, registrationId: 7, __seq: revision, ...changes };
}

const refused = (error: string) => ({ ok: false, error });

describe('a key store', () => {
  it('grows by revisions and comes back after a restart, readable by its owner only', async () => {
    const host = start();
    expect(await host.omemoLoad(MAMA)).toEqual({ ok: true, snapshot: null, path });
    // A gap such as 1 to 5 is allowed. The second 5 passes because its content equals what is
    // stored; as it isn't greater than the revision last seen, this save reads the file back,
    // where 1 and the first 5 rely on the unchanged file mark.
    for (const revision of [0, 1, 5, 5]) {
      const stored = snapshot(revision, { 'session:papa@household.test.1': 'Ы' });
      const bytes = Buffer.byteLength(JSON.stringify(stored));
      expect(await host.omemoSave(MAMA, stored)).toEqual({ ok: true, path, bytes });
    }
    const loaded = await start().omemoLoad(` ${MAMA.toUpperCase()}`);
    expect(loaded).toMatchObject({ ok: true, minimumSequence: 5, snapshot: snapshot(5) });
    expect(statSync(path).mode & 0o777).toBe(0o600);
    expect(readdirSync(join(folder, 'omemo'))).toHaveLength(1);
  });

  it('refuses to go back or to become another one, and stays as it was', async () => {
    const host = start();
    await host.omemoSave(MAMA, snapshot(5));
    const before = readFileSync(path);
    // The last three carry revision 6, newer than the stored 5, so nothing but the identity can
    // stop them.
    const cases: [object, string][] = [
      [snapshot(4), `${CONFLICT}stale or conflicting snapshot`],
      [snapshot(5, { extra: 1 }), `${CONFLICT}stale or conflicting snapshot`],
      [
        snapshot(6, { deviceId: 43 }),
        'OMEMO_STORE_IDENTITY_CHANGED: refusing identity replacement',
      ],
      [
        snapshot(6, { identityKeyPair: makeIdentity() }),
        'OMEMO_STORE_IDENTITY_CHANGED: refusing identity replacement',
      ],
      [snapshot(6, { identityKeyPair: undefined }), 'refused: missing identity'],
    ];
    for (const [next, error] of cases) {
      // Faced with a newer revision of another identity, this host refuses from memory; the fresh
      // one in the next line has to read the stored snapshot first.
      expect(await host.omemoSave(MAMA, next)).toEqual(refused(error));
      expect(await start().omemoSave(MAMA, next)).toEqual(refused(error));
    }
    expect(readFileSync(path)).toEqual(before);
  });

  it('notices a file that was taken away, put back or half written', async () => {
    const host = start();
    await host.omemoSave(MAMA, snapshot(1));
    const old = readFileSync(path);
    await host.omemoSave(MAMA, snapshot(2));

    // The old bytes are a valid snapshot, so it takes the memory of revision 2 to notice; a fresh
    // host would accept them.
    writeFileSync(path, old);
    const rolledBack = `${CONFLICT}primary rolled back or identity changed`;
    expect(await host.omemoLoad(MAMA)).toMatchObject(refused(rolledBack));
    // Revision 3 is newer than 2, but the changed file mark forces a read, and that read finds the
    // rollback.
    expect(await host.omemoSave(MAMA, snapshot(3))).toEqual(refused(rolledBack));

    renameSync(path, `${path}.bak`);
    const missing = 'OMEMO_STORE_RECOVERY_REQUIRED: primary snapshot missing';
    expect(await host.omemoLoad(MAMA)).toMatchObject(refused(missing));
    // A fresh host remembers no earlier file and learns from the .bak that this isn't a new
    // account.
    expect(await start().omemoSave(MAMA, snapshot(3))).toEqual(refused(missing));
    renameSync(`${path}.bak`, path);

    writeFileSync(path, old.subarray(0, 100));
    expect(await start().omemoLoad(MAMA)).toMatchObject(
      refused(`${INVALID}malformed snapshot JSON`),
    );
    // Its mere existence counts and is checked before the snapshot is read, hence this error and
    // not the one for malformed JSON.
    writeFileSync(`${path}.tmp`, '');
    const interrupted = 'OMEMO_STORE_RECOVERY_REQUIRED: interrupted snapshot write';
    expect(await start().omemoSave(MAMA, snapshot(3))).toEqual(refused(interrupted));
  });

  it('makes room for other keys where the old ones are beyond reading, and keeps these', async () => {
    await start().omemoSave(MAMA, snapshot(3));
    const whole = readFileSync(path);
    const other = snapshot(1, { identityKeyPair: makeIdentity(), deviceId: 43 });
    const damages = [whole.subarray(0, 100), Buffer.alloc(whole.length), Buffer.alloc(0)];
    for (const damaged of damages) {
      const host = start();
      expect(await host.omemoSetAside(MAMA)).toEqual(refused('refused: the keys can be read'));
      writeFileSync(path, damaged);
      expect(await host.omemoLoad(MAMA)).toMatchObject({ ok: false });
      expect(await host.omemoSave(MAMA, other)).toMatchObject({ ok: false });
      expect(await host.omemoSetAside(MAMA)).toEqual({ ok: true });
      expect(await host.omemoLoad(MAMA)).toMatchObject({ ok: true, snapshot: null });
      // Another identity at revision 1 passes even after revision 3, since setting the file aside
      // also cleared what the host remembered.
      expect(await host.omemoSave(MAMA, other)).toMatchObject({ ok: true });
    }
    const names = readdirSync(join(folder, 'omemo')).filter((name) => name.includes('.aside-'));
    // The names end in the time of the renaming, so sorting them gives the order of the damages.
    const kept = names.sort().map((name) => readFileSync(join(folder, 'omemo', name)));
    expect(kept).toEqual(damages);
  });

  it('accepts a public key with its type byte and nothing inconsistent', async () => {
    // Puts one type byte before the decoded public key: 5 is accepted there, 6 is not, and a
    // private key may not carry even the 5.
    const typed = (type: number) =>
      Buffer.concat([Buffer.from([type]), Buffer.from(pubKey, 'base64')]).toString('base64');
    const pair = (changes: object) => ({ identityKeyPair: { pubKey, privKey, ...changes } });
    const cases: [object, string][] = [
      [{ deviceId: 2 ** 31 }, 'invalid deviceId'],
      [{ registrationId: 16_384 }, 'invalid registrationId'],
      [{ __seq: 1.5 }, 'invalid revision'],
      [pair({ pubKey: pubKey.replace('=', '') }), 'invalid identity key encoding'],
      [pair({ privKey: typed(5) }), 'invalid identity key encoding'],
      [pair({ pubKey: typed(6) }), 'invalid identity public key type'],
      [pair({ privKey: makeIdentity().privKey }), 'identity key pair does not match'],
    ];
    for (const [changes, reason] of cases) {
      const answer = await start().omemoSave(MAMA, snapshot(1, changes));
      expect(answer).toEqual(refused(INVALID + reason));
    }
    const { __seq, ...unstamped } = snapshot(1);
    expect(await start().omemoSave(MAMA, unstamped)).toEqual(
      refused(`${INVALID}revision required for writes`),
    );
    // The refusals above stored nothing; otherwise this different content at the same revision
    // would conflict.
    expect(await start().omemoSave(MAMA, snapshot(1, pair({ pubKey: typed(5) })))).toMatchObject({
      ok: true,
    });
  });

  it('belongs to one account, whatever letters its name is written in', async () => {
    const host = start();
    for (const [index, account] of ['вася', 'петя', 'vasya'].entries()) {
      const stored = snapshot(1, { deviceId: index + 1 });
      expect(await host.omemoSave(`${account}@household.test`, stored)).toMatchObject({ ok: true });
    }
    const petya = await start().omemoLoad('Петя@household.test');
    expect(petya.snapshot?.deviceId).toBe(2);
    expect(readdirSync(join(folder, 'omemo'))).toContain('vasya@household.test.json');
  });
});
