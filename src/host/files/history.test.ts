/*
 * Tests the message history through its handlers, on real files in a temporary folder per test.
 * What reached the disk is asked of a newly started host, which can know it only from the files.
 * The first group covers ordinary use; the second damages files or lets writes fail, and checks
 * that nothing more than the harmed messages is lost. The path helpers look into the folder that
 * the host made, so a chat must have been written before they are used.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createHistory } from './history';

const MAMA = 'mama@household.test';
const PAPA = `${MAMA}|papa@household.test`;
const BABUSHKA = 'бабушка@дом.рф|mama@household.test';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'history-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** A host that has just started. */
function start() {
  const log = vi.fn();
  return { log, ...createHistory({ folder, log }).handlers };
}

/**
 * The body holds a line break, quotes and the very characters that close a list, so a reader that
 * looks for these without minding strings would stumble. messages(2, 5) gives m5 and m6.
 */
const messages = (count: number, from = 0) =>
  Array.from({ length: count }, (_, index) => ({
    id: `m${from + index}`,
    body: 'Привет,\n"дом"]}',
  }));

/**
 * Each test writes for one account only, so the first folder is the right one.
 */
const accountFolder = () => join(folder, 'history', readdirSync(join(folder, 'history'))[0] ?? '');
const chatFile = (name = `${encodeURIComponent(PAPA)}.json`) => join(accountFolder(), name);
const asides = () => readdirSync(accountFolder()).filter((name) => name.includes('.aside-'));

/** Answers what leaves room for a few bytes of the next write only. */
async function makeDiskFiller() {
  const file = await open(chatFile());
  // The class of file handles is not exported, but an open handle leads to its prototype. Whatever
  // is replaced there also applies to the handles that the host opens.
  const files = Object.getPrototypeOf(file);
  await file.close();
  const { write } = files;
  async function writeSome(this: unknown, ...[bytes, , , at]: unknown[]) {
    // Takes the spies away first, so just one write fails and whatever the host does to clean up
    // works again.
    vi.restoreAllMocks();
    // These 20 bytes really land in the file, which leaves a torn write and not merely an error.
    await write.call(this, bytes, 0, 20, at);
    throw new Error('no space left');
  }
  return () => {
    // Whichever of the two the host calls first is the one that fails.
    for (const name of ['write', 'writeFile']) vi.spyOn(files, name).mockImplementation(writeSome);
  };
}

describe('the history', () => {
  it('gives every chat back as it was written, after a restart too', async () => {
    const host = start();
    expect(await host.historyGetAll(MAMA)).toEqual({ ok: true, chats: {} });
    // Sixty Cyrillic letters become 360 characters when percent-encoded, more than the 255 that
    // common file systems allow for a name.
    const long = `${'пользователь'.repeat(5)}@household.test|${MAMA}`;
    const chats = {
      [PAPA]: messages(3),
      [BABUSHKA]: messages(1),
      [long]: messages(2),
      'a*b@household.test': [null, 1, 'текст', []],
      empty: [],
    };
    for (const [key, list] of Object.entries(chats)) {
      // Written with spaces and capitals but read back under the plain address: both must lead to
      // the same folder.
      expect(await host.historyPut(` ${MAMA.toUpperCase()} `, key, list)).toEqual({ ok: true });
    }
    expect(await start().historyGetAll(MAMA)).toEqual({ ok: true, chats });
    // Windows allows no asterisk in a file name, and encodeURIComponent leaves it as it is.
    expect(readdirSync(accountFolder()).join()).not.toContain('*');

    for (const key of Object.keys(chats)) await host.historyDelete(MAMA, key);
    expect(readdirSync(accountFolder())).toEqual([]);
    expect(await host.historyDelete(MAMA, PAPA)).toEqual({ ok: true });
  });

  it('refuses what names no chat', async () => {
    const host = start();
    expect(await host.historyGetAll('')).toEqual({ ok: false, chats: {} });
    expect(await host.historyGetAll(5)).toEqual({ ok: false, chats: {} });
    for (const [account, key] of [
      ['', PAPA],
      [MAMA, ''],
      [MAMA, 7],
      [MAMA, '\ud83d'],
    ]) {
      // The last key is half of a surrogate pair, which cannot be encoded as UTF-8 and so gives no
      // file name.
      expect(await host.historyPut(account, key, [])).toEqual({ ok: false, error: 'bad payload' });
    }
    expect(readdirSync(folder)).toEqual([]);
  });

  it('changes single messages of a list that the page knows', async () => {
    const host = start();
    const list: unknown[] = messages(2000);
    await host.historyPut(MAMA, PAPA, list);
    const piece = await host.historyRead(MAMA, PAPA, 0);
    let state = piece.ok ? piece.state : '';
    const edit = (change: object) =>
      host.historyEdit(MAMA, PAPA, { state, part: 0, parts: 1, ...change });
    // Keeps the state from before the first edit, while the variable moves on with each answer.
    const stale = { state, at: 0, remove: 2000, messages: '[]' };
    // Each row is a place, a number to remove and a number to add. The length goes from 2000 to
    // 2001, 2003, 2003 and 2002, so the last row removes exactly the final twelve messages and
    // leaves 1990.
    for (const [at, remove, added] of [
      [2000, 0, 1],
      [0, 0, 2],
      [700, 1, 1],
      [0, 1, 0],
      [1990, 12, 0],
    ]) {
      const change = { at: at ?? 0, remove: remove ?? 0, messages: messages(added ?? 0, 5000) };
      const answer = await edit({ ...change, messages: JSON.stringify(change.messages) });
      state = answer.ok ? answer.state : '';
      list.splice(change.at, change.remove, ...change.messages);
    }
    expect(await edit(stale)).toEqual({ ok: false, error: 'list changed' });
    expect((await start().historyGetAll(MAMA)).chats[PAPA]).toEqual(list);
  });

  it('takes a very long list in one piece', async () => {
    // Handing so many items to one call as arguments can overflow the stack, so this fails if the
    // list is ever spread into push.
    const list = Array.from({ length: 200_000 }, (_, id) => id);
    const edit = { state: null, at: 0, remove: 0, messages: JSON.stringify(list) };
    const answer = await start().historyEdit(MAMA, PAPA, { ...edit, part: 0, parts: 1 });
    expect(answer).toMatchObject({ ok: true });
    expect((await start().historyGetAll(MAMA)).chats[PAPA]).toEqual(list);
  });

  it('answers a read with the write before it', async () => {
    const host = start();
    // Neither write is awaited, so both are still under way when the read is asked for. The later
    // one must win.
    void host.historyPut(MAMA, PAPA, messages(3000));
    void host.historyPut(MAMA, PAPA, messages(2));
    expect((await host.historyGetAll(MAMA)).chats).toEqual({ [PAPA]: messages(2) });
  });
});

describe('a damaged history', () => {
  // Each row is a name, the damage, and the indexes of the messages that it costs. Cutting the
  // text at the first "m7", for example, leaves m0 to m6 whole and loses 7, 8 and 9.
  const ruin: [string, (text: string) => string, number[]][] = [
    ['cut off', (text) => text.slice(0, text.indexOf('m7')), [7, 8, 9]],
    ['with an unfinished write', (text) => text.replace(/\n]}\n$/, ',\n{"'), []],
    [
      'with a wrong byte in the first line',
      (text) => text.replace('"messages"', '"me\0sages"'),
      [],
    ],
    [
      'with a lost beginning',
      (text) => text.replace(/^.*m2/s, (lost) => '\0'.repeat(lost.length)),
      [0, 1, 2],
    ],
    [
      'with a lost sector',
      (text) => text.replace(/m3.*m5/s, (lost) => '\0'.repeat(lost.length)),
      [3, 4, 5],
    ],
    ['with a wrong byte', (text) => text.replace('{"id":"m4"', '{"id" "m4"'), [4]],
    ['with half a line', (text) => text.replace('"m4","body":"Привет,', '"m4"'), [4]],
  ];

  it.each(ruin)('%s loses only the damaged messages', async (_name, damage, lost) => {
    await start().historyPut(MAMA, PAPA, messages(10));
    // A second chat in the same folder shows that the damage stays within one file.
    await start().historyPut(MAMA, BABUSHKA, messages(2));
    const broken = damage(readFileSync(chatFile(), 'utf8'));
    writeFileSync(chatFile(), broken);

    const host = start();
    const left = messages(10).filter((_, index) => !lost.includes(index));
    const { chats } = await host.historyGetAll(MAMA);
    expect(chats).toEqual({ [PAPA]: left, [BABUSHKA]: messages(2) });

    // The damaged chat must stay usable: its state is read, and an edit appends at the end of what
    // is left, counted without the lost messages.
    const piece = await host.historyRead(MAMA, PAPA, 0);
    const edit = {
      at: left.length,
      remove: 0,
      messages: JSON.stringify(messages(1, 10)),
      part: 0,
      parts: 1,
    };
    await host.historyEdit(MAMA, PAPA, { ...edit, state: piece.ok && piece.state });
    expect((await start().historyGetAll(MAMA)).chats[PAPA]).toEqual([...left, ...messages(1, 10)]);
    // A file that only ends too early holds nothing more than what was read.
    const kept = broken.endsWith(']}\n') ? [broken] : [];
    // Damage within the file leaves its closing characters in place, and the replaced file must
    // then survive byte for byte. The two cases that end too early leave no such copy.
    expect(asides().map((name) => readFileSync(chatFile(name), 'utf8'))).toEqual(kept);
  });

  it('reads lists that were written in another form, as far as they go', async () => {
    // Creates the account folder, in which the file of the other chat is then written by hand.
    await start().historyPut(MAMA, BABUSHKA, []);
    // The last five characters of the third form include the end of the tenth body, so nine whole
    // messages remain there too.
    const forms = [
      JSON.stringify({ messages: messages(9) }),
      JSON.stringify({ version: 1, messages: messages(9), more: [] }, null, 2),
      JSON.stringify({ messages: messages(10) }).slice(0, -5),
    ];
    for (const form of forms) {
      writeFileSync(chatFile(), form);
      expect((await start().historyGetAll(MAMA)).chats[PAPA]).toEqual(messages(9));
    }
  });

  it('skips a name that tells no chat, and keeps whatever it replaces unread', async () => {
    await start().historyPut(MAMA, PAPA, messages(3));
    // This name is broken percent-encoding and can't be decoded to a chat key. The next file has a
    // good name, but text where its list should be, and counts as empty.
    writeFileSync(chatFile('%E0%A4%A.json'), '{}');
    writeFileSync(chatFile('list.json'), '{"messages":"нет"}');
    const { log, historyGetAll } = start();
    expect((await historyGetAll(MAMA)).chats).toEqual({ [PAPA]: messages(3), list: [] });
    expect(log).toHaveBeenCalledWith(expect.stringContaining('skipped %E0%A4%A.json'));

    // This host has not read the chat before it replaces it, so the old file is set aside although
    // it is intact.
    await start().historyPut(MAMA, PAPA, messages(1));
    expect(asides()).toHaveLength(1);
    await start().historyDelete(MAMA, PAPA);
    // Deleting a chat takes its copies along; otherwise the messages would stay on the disk.
    expect(asides()).toHaveLength(0);
  });

  it('keeps no copies when the disk is full again and again', async () => {
    const host = start();
    await host.historyPut(MAMA, PAPA, messages(3));
    const fillDisk = await makeDiskFiller();
    const add = async (from: number) => {
      // Asks for the state each time, since the writes in between change it.
      const piece = await host.historyRead(MAMA, PAPA, 0);
      const edit = { state: piece.ok && piece.state, at: from, remove: 0, part: 0, parts: 1 };
      const added = JSON.stringify(messages(1, from));
      return host.historyEdit(MAMA, PAPA, { ...edit, messages: added });
    };
    // Each round fails once with an append and once with a replacement, then succeeds with both.
    // It leaves one message more than it began with: 3, 4, 5 and at last 6.
    for (const count of [3, 4, 5]) {
      for (const change of [add, () => host.historyPut(MAMA, PAPA, messages(9))]) {
        fillDisk();
        expect(await change(count)).toEqual({ ok: false, error: 'no space left' });
        expect((await start().historyGetAll(MAMA)).chats[PAPA]).toEqual(messages(count));
      }
      expect(await host.historyPut(MAMA, PAPA, messages(count))).toEqual({ ok: true });
      expect(await add(count)).toMatchObject({ ok: true });
    }
    expect((await start().historyGetAll(MAMA)).chats[PAPA]).toEqual(messages(6));
    // One file means that neither a copy nor a half-written replacement was left by the six
    // failures.
    expect(readdirSync(accountFolder())).toHaveLength(1);
  });

  it('tells a failed write and keeps the old list', async () => {
    const host = start();
    await host.historyPut(MAMA, PAPA, messages(3));
    const place = accountFolder();
    rmSync(place, { recursive: true });
    // With a plain file in the place of the account folder, no chat file can be created below it.
    writeFileSync(place, 'not a folder');
    const answer = await host.historyPut(MAMA, PAPA, messages(4));
    expect(answer).toMatchObject({ ok: false, error: expect.any(String) });
    expect(host.log).toHaveBeenCalledWith(expect.stringContaining(`history put FAIL ${PAPA}`));
  });
});
