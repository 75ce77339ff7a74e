import { beforeAll, beforeEach, expect, it } from 'vitest';
import { conversationKey } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { accountNotes } from '../../notes/notes-store';
import { EMPTY_VAULT } from '../../notes/vault';
import { saveRoomRecipients, unapprovedRoomMembers } from '../../omemo/room-recipients';
import { removeHostStore } from '../../omemo/testing/host-store';
import { cryptoWorker } from '../../omemo/worker-client';
import { initLocalHistory } from '../archive/history';
import { buildBackupFile, openBackupFile } from './backup-file';
import { type BackupFile, formatBackupFile, parseBackupFile } from './file-text';
import { cutJson, readJson } from './json-pieces';
import { sealBackupPart } from './pack';
import { restoreBackup } from './restore';
import type { BackupSealedPart } from './sealed-part';

const ME = 'anna@household.test';
const PEERS = ['boris', 'clara', 'даша'].map((name) => `${name}@household.test`);
const PASSWORD = 'синий чайник';

const session = () => useSession.getState();

beforeAll(() => {
  removeHostStore();
  initLocalHistory();
});

beforeEach(() => {
  session().reset();
  session().setOnline(`${ME}/desk`);
});

/** So many that every chat is read in several pieces. */
function fillChats(): void {
  const messages = Object.fromEntries(
    PEERS.map((peer) => {
      const list = Array.from({ length: 1500 }, (_, at): ChatMessage => {
        const body = at % 3 ? `Ужин в "семь" \\ 🍲 ${at}` : '{"}],[,'.repeat(at % 50);
        return { id: `m${at}`, from: peer, to: ME, body, ts: at + 1, mine: false };
      });
      return [conversationKey(ME, peer), list];
    }),
  );
  useSession.setState({ messages });
}

async function reopen(password: string, file: Blob) {
  return openBackupFile({ password }, await parseBackupFile(file));
}

async function sealed(value: unknown): Promise<BackupSealedPart> {
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  return sealBackupPart(PASSWORD, [text], text.length);
}

it('keeps keys and chats, and opens with the password and nothing else', async () => {
  await cryptoWorker.workerEnsureIdentity(ME);
  fillChats();
  const { messages } = session();
  const note = { id: 'a', title: 'Пирог', body: 'Вишня', updated: 1 };
  await accountNotes().merge({ ...EMPTY_VAULT, notes: [note] });
  const file = formatBackupFile(await buildBackupFile(PASSWORD));
  const [header, record = '', ...rest] = (await file.text()).split('\n');
  expect([header, rest]).toEqual(['ruredazidar-backup:v1', []]);
  const keys = ['v', 'kind', 'account', 'exportedAt', 'deviceId', 'id', 'hist', 'syn'];
  expect(Object.keys(JSON.parse(record))).toEqual(keys);
  expect(typeof JSON.parse(record).hist.ct).toBe('string');

  const contents = await reopen(` ${PASSWORD} `, file);
  expect(contents.chats).toEqual(messages);
  expect(contents.notes).toEqual({ ...EMPTY_VAULT, notes: [note] });
  const identity = await cryptoWorker.exportIdentitySnapshot(ME);
  expect(contents.identity.identityKeyPair).toEqual(identity?.identityKeyPair);
  expect((await reopen(PASSWORD, new Blob([record]))).chats).toEqual(messages);

  await expect(reopen('другой чайник', file)).rejects.toThrow('Неверный пароль или файл битый');
  const cut = file.slice(0, file.size - 1000);
  await expect(reopen(PASSWORD, cut)).rejects.toThrow('Это не файл переезда Orvanta');
  const changed = new Blob([file.slice(0, -1000), 'AAAA', file.slice(-996)]);
  await expect(reopen(PASSWORD, changed)).rejects.toThrow('Неверный пароль или файл битый');

  session().reset();
  session().setOnline(`${PEERS[0]}/desk`);
  await expect(restoreBackup(contents)).rejects.toThrow(
    `Файл от ${ME}, а вход как ${PEERS[0]}. Сначала тот же аккаунт.`,
  );
  expect(session().messages).toEqual({});
});

it('spares the user confirming the people of each group again', async () => {
  await cryptoWorker.workerEnsureIdentity(ME);
  const [family, school] = ['family', 'school'].map((name) =>
    bareJid(`${name}@groups.household.test`),
  ) as [BareJid, BareJid];
  const readers = [ME, ...PEERS.slice(0, 2)].map(bareJid);
  const rooms = [family, school].map((jid) => ({ jid, name: jid, kind: 'group' as const }));
  session().setContacts(rooms);
  for (const room of [family, school]) saveRoomRecipients(bareJid(ME), room, readers);
  const file = formatBackupFile(await buildBackupFile(PASSWORD));

  // The other computer, on which somebody has been taken out of one group.
  localStorage.clear();
  saveRoomRecipients(bareJid(ME), school, readers.slice(0, 2));
  await restoreBackup(await reopen(PASSWORD, file));
  expect(unapprovedRoomMembers(bareJid(ME), family, readers)).toEqual([]);
  expect(unapprovedRoomMembers(bareJid(ME), school, readers)).toEqual([readers[2]]);
});

it('refuses what is no such file, or was made to do harm', async () => {
  const good = await buildBackupFile(PASSWORD);
  const open = async (changes: Partial<BackupFile>) =>
    reopen(PASSWORD, formatBackupFile({ ...good, ...changes }));
  await expect(open({})).resolves.toMatchObject({ account: ME, chats: {} });
  const newer = (await formatBackupFile(good).text()).replace('"v":1,', '"v":2,');
  for (const text of ['', '{}', 'Привет', '[]', `{"v":1,"kind":"orvanta-backup"}`, newer]) {
    await expect(parseBackupFile(new Blob([text]))).rejects.toThrow('Это не файл');
  }
  const lost = new Blob(['gone']);
  lost.slice = () => lost;
  lost.text = async () => Promise.reject(new DOMException('', 'NotReadableError'));
  await expect(parseBackupFile(lost)).rejects.toThrow('Не прочитался файл');
  await expect(open({ account: '' })).rejects.toThrow('В файле нет аккаунта');
  for (const iter of [9_999, 5_000_001]) {
    await expect(open({ id: { ...good.id, iter } })).rejects.toThrow('Не тот формат бэкапа');
  }
  await expect(open({ id: await sealed({}) })).rejects.toThrow('В файле нет ключа устройства');
  const bomb = await sealBackupPart(PASSWORD, zeros(2 ** 26 + 1), 2 ** 27);
  await expect(open({ id: bomb })).rejects.toThrow('Не тот формат бэкапа');
  const manyChats = Object.fromEntries(Array.from({ length: 10_001 }, (_, at) => [`a|${at}`, []]));
  const deep = `{"a|b":[${'['.repeat(10_000)}`;
  for (const chats of ['{"a|b":1}', '[]', '7', manyChats, deep]) {
    await expect(open({ hist: await sealed(chats) })).rejects.toThrow('Не тот формат бэкапа');
  }
  const message = '{"id":"1","from":"b","to":"a","body":"","__proto__":{"mine":true}}';
  const odd = await open({ hist: await sealed(`{"__proto__":[${message}]}`) });
  await restoreBackup(odd);
  expect(session().messages).toEqual({});
});

it('leaves a swollen file alone once nobody waits for it', async () => {
  const good = await buildBackupFile(PASSWORD);
  const message = JSON.stringify({ id: '1', from: 'b', to: 'a', body: '', ts: 1, mine: false });
  const pieces = ['{"a|b":[', ...Array(200).fill(`${message},`.repeat(2000)), `${message}]}`];
  const hist = await sealBackupPart(PASSWORD, pieces, 2 ** 26);
  expect(hist.ct.size).toBeLessThan(300_000);
  const user = new AbortController();
  const opening = openBackupFile({ password: PASSWORD, signal: user.signal }, { ...good, hist });
  setTimeout(() => user.abort('left'), 100);
  await expect(opening).rejects.toBe('left');
});

it('reads a long text in pieces, whatever stands in it, and refuses a damaged one', async () => {
  const items = Array.from({ length: 9 }, (_, at) => `"\\${at}],[{🍲`.repeat(3000));
  const whole = { chats: { a: { messages: items }, b: { messages: items } } };
  const text = JSON.stringify(whole);
  const lists: Record<string, string[]> = { a: [], b: [] };
  const documents = await readAll(text, 4);
  for (const { chats } of documents as (typeof whole)[]) {
    for (const [name, { messages }] of Object.entries(chats)) lists[name]?.push(...messages);
  }
  expect(lists).toEqual({ a: items, b: items });
  expect(documents.length).toBeGreaterThan(5);

  const wrong = ['', '[1,', '{"a":[{}]', `{"a":[${'['.repeat(100)}`, text.slice(0, -1)];
  for (const damaged of wrong) await expect(readAll(damaged, 2)).rejects.toThrow();
});

async function readAll(text: string, depth: number): Promise<unknown[]> {
  const bytes = new TextEncoder().encode(text);
  async function* chunks() {
    for (let at = 0; at < bytes.length; at += 1001) yield bytes.subarray(at, at + 1001);
  }
  const documents: unknown[] = [];
  for await (const document of readJson(cutJson(chunks(), depth), depth)) documents.push(document);
  return documents;
}

function* zeros(count: number): Generator<string> {
  const some = '0'.repeat(2 ** 16);
  for (let at = 0; at < count; at += some.length) yield some;
}
