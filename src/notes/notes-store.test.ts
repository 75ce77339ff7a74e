import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { enterAccount } from '../chats/account';
import { noteServerTime } from '../chats/server-clock';
import { bareJid } from '../common/jid';
import { accountNotes } from './notes-store';
import { EMPTY_VAULT, type Note } from './vault';

const note = (id: string, body: string, updated = Date.now()): Note => ({
  ...{ id, title: id, body, updated },
});
const texts = () =>
  accountNotes()
    .store.getState()
    .vault.notes.map(({ body }) => body);

let user = 0;
let jid = bareJid('');

beforeEach(() => {
  user += 1;
  jid = bareJid(`mama${user}@household.test`);
});
afterEach(() => enterAccount(null));

/** Another page of the same device, which knows only what was stored. */
async function restart(): Promise<void> {
  enterAccount(null);
  enterAccount(jid);
  await vi.waitFor(() => expect(accountNotes().store.getState().isLoaded).toBe(true));
}

it.each(['an account', 'a guest'])(
  'has what %s typed in the last moment before the page ended, in its order',
  async (who) => {
    if (who === 'a guest') jid = bareJid('');
    await restart();
    const { change } = accountNotes();
    change({ ...EMPTY_VAULT, notes: [note('b', 'Сливки'), note('a', 'Вишня')] });
    await accountNotes().flush();
    change({ ...EMPTY_VAULT, notes: [note('b', 'Сливки и хлеб'), note('a', 'Вишня')] });
    window.dispatchEvent(new PageTransitionEvent('pagehide'));
    await restart();
    expect(texts()).toEqual(['Сливки и хлеб', 'Вишня']);
  },
);

it('keeps what another window has written meanwhile', async () => {
  await restart();
  const here = accountNotes();
  await restart();
  const there = accountNotes();
  there.change({ ...EMPTY_VAULT, notes: [note('b', 'Отсюда')] });
  await there.flush();
  here.change({ ...EMPTY_VAULT, notes: [note('a', 'Оттуда')] });
  await here.flush();
  await here.refresh();
  expect(here.store.getState().vault.notes.map(({ body }) => body)).toEqual(['Оттуда', 'Отсюда']);
  await restart();
  expect(texts().sort()).toEqual(['Отсюда', 'Оттуда']);
});

it('takes over the notes of an earlier version, and throws away nothing that it can’t read', async () => {
  const key = `orvanta.zerorev.v1:${jid}`;
  const stored = JSON.stringify({ v: 1, notes: [note('a', 'Вишня'), { title: 'без номера' }] });
  localStorage.setItem(key, stored);
  await restart();
  await vi.waitFor(() => expect(localStorage.getItem(key)).toBeNull());
  expect(texts()).toEqual(['Вишня']);
  expect(localStorage.getItem(`${key}:damaged`)).toBe(stored);
  await restart();
  expect(texts()).toEqual(['Вишня']);
});

it('keeps what was thrown away when the server’s date is wrong', async () => {
  await restart();
  const { change, flush } = accountNotes();
  change({ ...EMPTY_VAULT, trash: [{ ...note('a', 'Вишня'), deletedAt: Date.now() }] });
  await flush();
  noteServerTime('2126-01-01T00:00:00Z');
  await restart();
  noteServerTime(null);
  expect(accountNotes().store.getState().vault.trash).toHaveLength(1);
});

it('reads later what can’t be read now', async () => {
  const name = `orvanta-notes:${jid}`;
  const request = indexedDB.open(name, 2);
  await vi.waitFor(() => request.result.close());
  enterAccount(jid);
  const { store, refresh } = accountNotes();
  await vi.waitFor(() => expect(store.getState().problem).toBe('error'));
  expect(store.getState().isLoaded).toBe(false);
  indexedDB.deleteDatabase(name);
  await refresh();
  expect(store.getState()).toMatchObject({ isLoaded: true, problem: null });
});

it('puts no older copy over notes that could not be read at first', async () => {
  await restart();
  accountNotes().change({ ...EMPTY_VAULT, notes: [note('a', 'Вишня')] });
  await accountNotes().flush();
  const open = vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new DOMException('', 'UnknownError');
  });
  enterAccount(null);
  enterAccount(jid);
  const { store, merge } = accountNotes();
  await vi.waitFor(() => expect(store.getState().problem).toBe('error'));
  const copy = { ...EMPTY_VAULT, notes: [note('a', 'Сливки', 1), note('b', 'Мука')] };
  expect(await merge(copy)).toBe('error');
  open.mockRestore();
  expect(await merge(copy)).toBeNull();
  expect(texts().sort()).toEqual(['Вишня', 'Мука']);
  await restart();
  expect(texts().sort()).toEqual(['Вишня', 'Мука']);
});
