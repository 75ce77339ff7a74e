/*
 * Checks how the chat history, the key store and the profile behave while a file refuses to be
 * read or deleted with EBUSY. The tests share one map of path endings and refusals left; the
 * wrapped file functions consult it before each call and go on to the real ones once it is used
 * up. A count of 2 is a short hold that must be waited out, Infinity one that outlasts all
 * patience. Stores are started anew wherever the answer has to come from the disk.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createHistory } from './history';
import { makeIdentity } from './identity.fixture';
import { createOmemoStore } from './omemo-store';
import { createProfile } from './profile';

/** How often a file still refuses to be opened or deleted, by the end of its path. */
const held = vi.hoisted(() => new Map<string, number>());

/** The file system of a computer with a virus scanner. */
const scanned = vi.hoisted(() => <Module extends object>(real: Module, names: string[]) => {
  const refuse = (path: unknown) => {
    // The first ending that fits decides. Without one the name is '', which no test puts into the
    // map, so 0 refusals are left and the call goes through.
    const name = [...held.keys()].find((end) => String(path).endsWith(end)) ?? '';
    const left = held.get(name) ?? 0;
    if (left > 0) {
      // With 2, two calls throw and the third gets through. Infinity minus 1 stays Infinity, so
      // such a hold ends only with held.clear().
      held.set(name, left - 1);
      throw Object.assign(new Error('EBUSY: resource busy or locked'), { code: 'EBUSY' });
    }
  };
  const all = real as Record<string, (...values: unknown[]) => unknown>;
  const refusing = names.map((name) => [
    name,
    (...values: unknown[]) => {
      refuse(values[0]);
      return all[name]?.(...values);
    },
  ]);
  return { ...real, ...Object.fromEntries(refusing) };
});
// The other functions stay real, so the tests can still list and remove files during a hold. Their
// own readFileSync is wrapped too and must run outside of one.
vi.mock('node:fs', async (load) => scanned(await load<object>(), ['readFileSync']));
vi.mock('node:fs/promises', async (load) =>
  scanned(await load<object>(), ['readFile', 'open', 'rm']),
);

const MAMA = 'mama@household.test';
const CHAT = `${MAMA}|papa@household.test`;
const log = () => undefined;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'held-'));
});
afterEach(() => {
  // The map outlives a test: a count left behind would refuse files in the next one.
  held.clear();
  rmSync(folder, { recursive: true, force: true });
});

const files = () => readdirSync(folder, { recursive: true, encoding: 'utf8' });
const startHistory = () => createHistory({ folder, log }).handlers;

it('waits for a chat that is held, and never replaces it unread', async () => {
  await startHistory().historyPut(MAMA, CHAT, ['old']);

  held.set('.json', 2);
  const patient = startHistory();
  expect((await patient.historyGetAll(MAMA)).chats).toEqual({ [CHAT]: ['old'] });

  held.set('.json', Infinity);
  const host = startHistory();
  expect(await host.historyRead(MAMA, CHAT, 0)).toMatchObject({ ok: false });
  expect(await host.historyPut(MAMA, CHAT, ['new'])).toMatchObject({ ok: false });
  held.clear();
  expect((await host.historyGetAll(MAMA)).chats).toEqual({ [CHAT]: ['old'] });
  expect(files().join()).not.toContain('.aside-');

  // The same host failed before, so this also shows that a failed read does not stick to the chat.
  held.set('.json', 2);
  expect(await host.historyDelete(MAMA, CHAT)).toEqual({ ok: true });
  expect((await startHistory().historyGetAll(MAMA)).chats).toEqual({});
});

it('waits for keys that are held', async () => {
  const snapshot = { identityKeyPair: makeIdentity(), deviceId: 1, registrationId: 1, __seq: 1 };
  await createOmemoStore({ folder, log }).handlers.omemoSave(MAMA, snapshot);
  held.set('.json', 2);
  const answer = await createOmemoStore({ folder, log }).handlers.omemoLoad(MAMA);
  expect(answer).toMatchObject({ ok: true, snapshot });
});

it('reads a held profile from its copy, and never replaces it unread', async () => {
  const secureStorage = {
    isEncryptionAvailable: () => false,
    encryptString: () => Buffer.alloc(0),
    decryptString: () => '',
  };
  const start = () => createProfile({ folder, log, secureStorage, openFolder: async () => '' });
  await start().handlers.profileSaveSettings({ motion: 'off' });
  const before = readFileSync(join(folder, 'profile.json'), 'utf8');

  // This does not hold the copy: 'profile.copy.json' does not end with 'profile.json'.
  held.set('profile.json', Infinity);
  const { handlers, readSettings } = start();
  expect(readSettings()).toEqual({ motion: 'off' });
  expect((await handlers.profileLoad()).settings).toEqual({ motion: 'off' });
  await expect(handlers.profileSaveSettings({ msgVolume: 1 })).rejects.toThrow('EBUSY');
  // With the copy gone and the profile held, there is nothing left to answer from.
  rmSync(join(folder, 'profile.copy.json'));
  // An empty answer would be taken for a profile without settings.
  await expect(handlers.profileLoad()).rejects.toThrow('EBUSY');
  held.clear();
  expect(readFileSync(join(folder, 'profile.json'), 'utf8')).toBe(before);

  held.set('profile.json', 2);
  await handlers.profileSaveSettings({ msgVolume: 1 });
  // Motion survives beside the new volume: a save adds to the stored settings instead of replacing
  // them.
  expect((await handlers.profileLoad()).settings).toEqual({ motion: 'off', msgVolume: 1 });
  expect(files().join()).not.toContain('.aside-');
});
