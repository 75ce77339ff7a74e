import { writeSync } from 'node:fs';
import { createHistory } from './history';
import { makeIdentity } from './identity.fixture';
import { createOmemoStore } from './omemo-store';
import { createProfile } from './profile';

export const ACCOUNT = 'mama@household.test';
export const CHAT = `${ACCOUNT}|papa@household.test`;

/** What the host has answered for: on a line of its own, the service and its count. */
export type Progress = Record<'settings' | 'keys' | 'messages', number>;

/** A host process that writes without a pause until somebody kills it. */
export async function writeForEver(folder: string): Promise<void> {
  const log = () => undefined;
  const secureStorage = {
    isEncryptionAvailable: () => false,
    encryptString: () => Buffer.alloc(0),
    decryptString: () => '',
  };
  const openFolder = async () => '';
  const profile = createProfile({ folder, log, secureStorage, openFolder }).handlers;
  const omemo = createOmemoStore({ folder, log }).handlers;
  const history = createHistory({ folder, log }).handlers;

  // As the page does: a list that nobody has read is kept when it is replaced.
  await history.historyGetAll(ACCOUNT);
  await Promise.all([
    repeat('settings', async (count) => {
      await profile.profileSaveSettings({ count, filler: 'я'.repeat(50_000) });
    }),
    repeat('keys', async (count) => {
      const loaded = await omemo.omemoLoad(ACCOUNT);
      if (!loaded.ok) throw new Error(loaded.error);
      const fresh = { identityKeyPair: makeIdentity(), deviceId: 1, registrationId: 1, __seq: 0 };
      const { __seq = 0, ...rest } = loaded.snapshot ?? fresh;
      const next = { ...rest, __seq: __seq + 1, count, filler: 'k'.repeat(500_000) };
      const saved = await omemo.omemoSave(ACCOUNT, next);
      if (!saved.ok) throw new Error(saved.error);
    }),
    repeat('messages', async (count) => {
      const messages = Array.from({ length: 500 + (count % 3) }, (_, id) => ({ id, count }));
      const put = await history.historyPut(ACCOUNT, CHAT, messages);
      if (!put.ok) throw new Error(put.error);
    }),
  ]);
}

async function repeat(name: keyof Progress, write: (count: number) => Promise<void>) {
  for (let count = 1; ; count++) {
    await write(count);
    writeSync(1, `${name} ${count}\n`);
  }
}

const [, , folder] = process.argv;
if (folder && process.env.BUSY_HOST) await writeForEver(folder);
