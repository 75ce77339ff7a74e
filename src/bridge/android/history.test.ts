import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { phonePlugin } from '../mobile';
import { startPhone } from '../testing/phone';
import { createPhoneDisk } from '../testing/phone-files';
import { createPhoneFiles } from './files';
import { createAndroidHistory } from './history';

const MAMA = 'mama@household.test';
const CHAT = `${MAMA}|papa@household.test`;
const HOUR_MS = 3_600_000;

type Message = { id: number; body: string };

let disk: ReturnType<typeof createPhoneDisk>;
let stop = () => {};

beforeEach(() => {
  disk = createPhoneDisk();
  stop = startPhone({ Filesystem: disk.plugin }).stop;
});
afterEach(() => {
  vi.useRealTimers();
  stop();
});

/** The application, started anew. */
function start() {
  const filesystem = phonePlugin('Filesystem');
  if (!filesystem) throw new Error('no phone');
  return createAndroidHistory(createPhoneFiles(filesystem, 'DATA'), () => {});
}

const message = (id: number, body = `Купи хлеба ${id} 🍞`): Message => ({ id, body });
const messages = (count: number) => Array.from({ length: count }, (_, id) => message(id));

/** A chat that has been on the disk for some time, and the application that shows it. */
async function startWith(list: Message[], age = HOUR_MS) {
  expect(await start().historyPut(MAMA, CHAT, list)).toEqual({ ok: true });
  disk.age(age);
  const history = start();
  const shown = (await history.historyGet(MAMA, CHAT)) as Message[];
  expect(shown).toEqual(list);
  return { history, shown };
}

const namesWith = (ending: RegExp) => [...disk.files.keys()].filter((name) => ending.test(name));
const currentFile = () => namesWith(/\.json$/)[0] ?? '';

it('keeps a record of the chat, and writes only what changes in it', async () => {
  const { history, shown } = await startWith(messages(1000));
  expect(JSON.parse(disk.text(currentFile()))).toEqual({ key: CHAT, messages: messages(1000) });
  let written = 0;
  disk.fault = (method, name) => {
    if (method === 'writeFile') written += 1e6;
    if (method === 'appendFile') written += 1;
    expect(name).toContain('/history/');
    return undefined;
  };
  const changes: ((list: Message[]) => Message[])[] = [
    (list) => [...list, message(1000)],
    (list) => list.with(7, message(7, 'исправлено')),
    (list) => [message(-1), ...list],
    (list) => [...list],
  ];
  let list = shown;
  for (const change of changes) {
    list = change(list);
    expect(await history.historyPut(MAMA, CHAT, list)).toEqual({ ok: true });
    expect(await start().historyGet(MAMA, CHAT)).toEqual(list);
  }
  expect(written).toBe(3);
});

it('leaves nothing of a deleted message, once the new file is surely on the disk', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] });
  const { history, shown } = await startWith(messages(10));
  const changes: Message[][] = [
    shown.slice(1),
    shown.slice(1).with(0, Object.assign(message(1, ''), { retracted: true })),
  ];
  for (const [deleted, list] of changes.entries()) {
    await history.historyPut(MAMA, CHAT, list);
    expect(namesWith(/\.old$/)).toHaveLength(1);
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    await vi.waitFor(() => expect(namesWith(/\.old$/)).toEqual([]));
    expect(disk.text(currentFile())).not.toContain(`хлеба ${deleted} `);
  }
});

it('always has a list that is surely on the disk, however often somebody deletes', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] });
  const history = start();
  const writtenAt = new Map<string, number>();
  let list = messages(5);
  for (let turn = 1; turn <= 60; turn++) {
    list = turn % 5 === 0 ? list.slice(1) : [...list, message(100 + turn)];
    expect(await history.historyPut(MAMA, CHAT, list)).toEqual({ ok: true });
    const lists = [...disk.files.keys()].map((name) => disk.text(name).split('\n]}')[0] ?? '');
    for (const text of lists) if (!writtenAt.has(text)) writtenAt.set(text, Date.now());
    const oldest = Math.min(...lists.map((text) => writtenAt.get(text) ?? Infinity));
    expect(Date.now() - oldest).toBeGreaterThanOrEqual(Math.min(120_000, (turn - 1) * 20_000));
    await vi.advanceTimersByTimeAsync(20_000);
  }
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  expect(await start().historyGet(MAMA, CHAT)).toEqual(list);
  expect([...disk.files.keys()].map(disk.text).join()).not.toContain('хлеба 0 ');
});

it('reads a record that stands in one line, and goes on with it', async () => {
  await startWith([]);
  disk.put(currentFile(), JSON.stringify({ key: CHAT, messages: messages(3) }));
  const history = start();
  const shown = await history.historyGet(MAMA, CHAT);
  expect(shown).toEqual(messages(3));
  expect(await history.historyPut(MAMA, CHAT, [...shown, message(3)])).toEqual({ ok: true });
  expect(await start().historyGet(MAMA, CHAT)).toEqual(messages(4));
  expect(namesWith(/\.aside-/)).toEqual([]);
});

it('writes a file anew once the changes in it outweigh the list', async () => {
  const { history, shown } = await startWith(messages(10));
  for (let change = 0; change < 500; change++) {
    await history.historyPut(MAMA, CHAT, shown.with(3, message(3, `правка ${change}`)));
  }
  expect(disk.text(currentFile()).split('\n').length).toBeLessThan(150);
  expect((await start().historyGet(MAMA, CHAT))[3]).toEqual(message(3, 'правка 499'));
});

describe('when the phone goes off at any step', () => {
  const changes: Record<string, (list: Message[]) => Message[]> = {
    'of a new message': (list) => [...list, message(99)],
    'of a deletion': (list) => list.slice(1),
    'of an import': (list) => [...messages(450), ...list],
  };

  const cases = Object.keys(changes).flatMap((name) => [0, HOUR_MS].map((age) => ({ name, age })));

  it.each(cases)('$name, the old list or the new one is there', async ({ name, age }) => {
    let isDone = false;
    for (let step = 0; !isDone; step++) {
      disk.files.clear();
      disk.fault = () => undefined;
      const { history, shown } = await startWith(messages(20), age);
      const changed = changes[name]?.(shown) ?? [];
      let steps = 0;
      disk.fault = (method) => {
        if (!/write|append|rename|delete/.test(method)) return steps > step ? 'refused' : undefined;
        return steps++ < step ? undefined : steps === step + 1 ? 'half' : 'refused';
      };
      const answer = await history.historyPut(MAMA, CHAT, changed);
      isDone = answer.ok;
      disk.fault = () => undefined;
      const next = start();
      expect(await next.historyKeys(MAMA)).toEqual({ ok: true, chatKeys: [CHAT] });
      const found = await next.historyGet(MAMA, CHAT);
      if (isDone || found.length !== 20) expect(found).toEqual(changed);
      else expect(found).toEqual(shown);
      // Whatever stayed behind, the chat goes on.
      const later = [...found, message(100)];
      expect(await next.historyPut(MAMA, CHAT, later)).toEqual({ ok: true });
      expect(await start().historyGet(MAMA, CHAT)).toEqual(later);
    }
  });
});

it('goes back to the list before when a power cut leaves a new file without its content', async () => {
  const { history, shown } = await startWith(messages(50));
  await history.historyPut(MAMA, CHAT, shown.slice(1));
  await history.historyPut(MAMA, CHAT, shown.slice(2));
  disk.put(currentFile(), '\0'.repeat(900));
  expect(await start().historyGet(MAMA, CHAT)).toEqual(shown);
  expect(namesWith(/\.aside-/)).toHaveLength(1);

  // Once the new file is surely there, the old one goes.
  const next = start();
  await next.historyPut(MAMA, CHAT, await next.historyGet(MAMA, CHAT));
  disk.age(HOUR_MS);
  const later = start();
  await later.historyKeys(MAMA);
  await later.historyGet(MAMA, CHAT);
  expect(namesWith(/\.(old|new)$/)).toEqual([]);
});

it('reads what is whole in a damaged file, and keeps the file', async () => {
  await startWith(messages(5));
  const text = disk.text(currentFile());
  const damaged = text.replace('хлеба 2', '"\0');
  disk.put(currentFile(), damaged);
  const history = start();
  const found = await history.historyGet(MAMA, CHAT);
  expect(found).toEqual(messages(5).toSpliced(2, 1));
  await history.historyPut(MAMA, CHAT, [...found, message(9)]);
  expect(disk.text(namesWith(/\.aside-/)[0] ?? '')).toBe(damaged);
  expect(await start().historyGet(MAMA, CHAT)).toHaveLength(5);
});

it('never replaces a chat that can not be read now, or that nobody has read', async () => {
  await startWith(messages(5));
  const text = disk.text(currentFile());
  disk.fault = (method) => (method === 'readFile' ? 'refused' : undefined);
  const history = start();
  await expect(history.historyGet(MAMA, CHAT)).rejects.toThrow('refused');
  expect(await history.historyPut(MAMA, CHAT, [])).toEqual({ ok: false, error: 'refused' });
  expect(disk.text(currentFile())).toBe(text);

  disk.fault = () => undefined;
  expect(await history.historyPut(MAMA, CHAT, [message(9)])).toEqual({ ok: true });
  expect(disk.text(namesWith(/\.aside-/)[0] ?? '')).toBe(text);
});

it('leaves the old file in its place when the new one can not take it', async () => {
  const { history, shown } = await startWith(messages(5));
  const text = disk.text(currentFile());
  let isRefused = false;
  disk.fault = (method, name) => {
    if (isRefused || method !== 'rename' || !name.endsWith('.json')) return undefined;
    isRefused = true;
    return 'refused';
  };
  expect(await history.historyPut(MAMA, CHAT, shown.slice(1))).toMatchObject({ ok: false });
  expect(disk.text(currentFile())).toBe(text);
  expect(await history.historyPut(MAMA, CHAT, shown.slice(1))).toEqual({ ok: true });
});

it('writes only the new message again when a full disk took nothing of it', async () => {
  const { history, shown } = await startWith(messages(300));
  const longer = [...shown, message(300)];
  disk.fault = (method) => (/write|append/.test(method) ? 'refused' : undefined);
  expect(await history.historyPut(MAMA, CHAT, longer)).toMatchObject({ ok: false });
  disk.fault = (method) => (method === 'writeFile' ? 'refused' : undefined);
  expect(await history.historyPut(MAMA, CHAT, longer)).toEqual({ ok: true });
  expect(await start().historyGet(MAMA, CHAT)).toEqual(longer);
});

it.each(['half', 'silent half'] as const)('says when a write was only %s done', async (fault) => {
  const { history, shown } = await startWith(messages(300));
  const longer = [...shown, message(300)];
  for (const list of [longer, shown.slice(1)]) {
    disk.fault = (method) => (/write|append/.test(method) ? fault : undefined);
    expect(await history.historyPut(MAMA, CHAT, list)).toMatchObject({ ok: false });
    expect(await start().historyGet(MAMA, CHAT)).toEqual(shown);
    expect(namesWith(/\.new$/)).toEqual([]);
  }
  disk.fault = () => undefined;
  expect(await history.historyPut(MAMA, CHAT, longer)).toEqual({ ok: true });
  expect(await start().historyGet(MAMA, CHAT)).toEqual(longer);
});

it('makes no path out of an account or a chat, and finds every chat again', async () => {
  const chatKeys = ['../../x', 'a%2F..%2Fb', 'a', 'a.old', 'кот*|🐈@дом', 'ж'.repeat(300), '=='];
  const history = start();
  for (const chatKey of chatKeys) {
    expect(await history.historyPut('../mama', chatKey, [message(1, chatKey)])).toEqual({
      ok: true,
    });
  }
  for (const name of disk.files.keys()) {
    expect(name).toMatch(/^DATA\/history\/[0-9a-f]{16}\/[^/%.]{1,200}\.json$/);
  }
  const { ok, chats } = await start().historyGetAll(' ../MAMA ');
  expect(ok).toBe(true);
  expect(chats).toEqual(
    Object.fromEntries(chatKeys.map((chatKey) => [chatKey, [message(1, chatKey)]])),
  );
  expect(await history.historyDelete('../mama', 'a')).toEqual({ ok: true });
  expect(await history.historyKeys('../mama')).toMatchObject({ chatKeys: { length: 6 } });
  expect(await history.historyPut(MAMA, '\ud83d', [])).toMatchObject({ ok: false });
  expect(await history.historyPut(' ', 'a', [])).toEqual({ ok: false, error: 'bad payload' });
});

it('knows no chats where there are none, and says when it can not know', async () => {
  expect(await start().historyGetAll(MAMA)).toEqual({ ok: true, chats: {} });
  disk.fault = () => 'refused';
  expect(await start().historyKeys(MAMA)).toEqual({ ok: false, error: 'refused' });
  expect(await start().historyGetAll(MAMA)).toMatchObject({ ok: false, chats: {} });
});
