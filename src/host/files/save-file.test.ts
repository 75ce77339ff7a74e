/*
 * Runs the saving handlers against a real temporary folder, with a stub in place of the user's
 * choice. Each test gets a fresh folder, and the stub reads the shared folder variable only when
 * it is called, so a test can move the target halfway. The tests look at the handlers' answers
 * and, where a file is saved, at the disk too.
 */
import {
  chmodSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createSaving } from './save-file';

let folder = '';

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'household-save-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** A user who takes every suggested name, or none. */
function makeSaving({ isWilling = true, platform = 'linux' } = {}) {
  const choosePath = async (name: string) => (isWilling ? join(folder, name) : null);
  const saving = createSaving({ choosePath, log: () => {}, platform });
  const page = new AbortController();
  const { signal } = page;
  return {
    page,
    save: (request: unknown) => saving.saveFile(signal, request),
    // Throws on a refusal, so that a test gets a bare id to hand to the steps that follow.
    async open(name: string) {
      const opened = await saving.fileSaveOpen(signal, name);
      if (!opened.ok) throw new Error('not opened');
      return opened.id;
    },
    write: (id: number, piece: unknown) => saving.fileSaveWrite(signal, id, piece),
    finish: (id: number) => saving.fileSaveFinish(signal, id),
    cancel: (id: number) => saving.fileSaveCancel(signal, id),
  };
}

const read = (name: string) => readFileSync(join(folder, name), 'utf8');

it('saves what comes in one text, and asks nobody where nothing is to go', async () => {
  const { save } = makeSaving({ platform: 'win32' });
  const dataBase64 = Buffer.from('Привет').toString('base64');
  const path = join(folder, 'письмо.txt');
  const saved = await save({ dataBase64, fileName: '../письмо.txt', mime: 'text/plain' });
  // Six Cyrillic letters take two bytes each in UTF-8, hence 12. The path also shows that the
  // leading ../ is gone from the suggested name.
  expect(saved).toEqual({ ok: true, path, bytes: 12 });
  expect(read('письмо.txt')).toBe('Привет');
  expect(read('письмо.txt:Zone.Identifier')).toBe('[ZoneTransfer]\r\nZoneId=3\r\n\r\n');
  expect(await save({ dataBase64: '', fileName: 'a' })).toEqual({ ok: false, error: 'empty data' });
  const unwilling = makeSaving({ isWilling: false });
  expect(await unwilling.save({ dataBase64 })).toEqual({ ok: false, canceled: true });
});

it('leaves the older file whole until the new one is complete', async () => {
  const old = join(folder, 'film.mp4');
  writeFileSync(old, 'old');
  chmodSync(old, 0o640);
  const { open, write, finish, cancel, page } = makeSaving();

  const given = await open('film.mp4');
  await write(given, Buffer.from('ne'));
  expect(read('film.mp4')).toBe('old');
  cancel(given);
  const left = await open('film.mp4');
  await write(left, Buffer.from('ne'));
  const complete = await open('film.mp4');
  // A refused piece must not harm the save: the pieces after it still add up to 'new', three
  // bytes.
  expect(await write(complete, 'text')).toMatchObject({ ok: false });
  await write(complete, Buffer.from('ne'));
  await write(complete, Buffer.from('w'));
  expect(await finish(complete)).toEqual({ ok: true, path: old, bytes: 3 });
  // This stands for the page going away. It has to drop the one save still open, so that its id is
  // refused below and no temporary file stays in the folder.
  page.abort();

  expect(read('film.mp4')).toBe('new');
  expect(statSync(old).mode & 0o777).toBe(0o640);
  expect(await finish(left)).toMatchObject({ ok: false });
  expect(readdirSync(folder)).toEqual(['film.mp4']);
});

it('says why a file could not be saved', async () => {
  writeFileSync(join(folder, 'a'), '');
  const { save } = makeSaving();
  // The folder is now a plain file, so opening anything below it fails with ENOTDIR. Joining '..'
  // afterwards puts the variable back for the clean-up.
  folder = join(folder, 'a');
  const saved = await save({ dataBase64: 'YQ==', fileName: 'b' });
  folder = join(folder, '..');
  expect(saved).toMatchObject({ ok: false, error: expect.stringContaining('ENOTDIR') });
});
