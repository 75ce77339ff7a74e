/*
 * Checks the store for pieces of files through its handlers, each test in a temporary folder of
 * its own. Accounts must stay apart, bad names and contents must be refused before anything is
 * created, and a disk that is nearly full must be left alone.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { createKeptFiles } from './kept-files';

const MAMA = 'mama@household.test';
const NAME = 'a1b2c3d4e5f60718';

function makeFiles(options: { spareBytes?: number } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'kept-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // No spare room is asked for unless a test does so, which keeps the others independent of how
  // full this computer's disk is.
  return { folder, ...createKeptFiles({ folder, log: () => {}, spareBytes: 0, ...options }) };
}

it('keeps the pieces of each account apart', async () => {
  const { keptWrite, keptRead, keptList, keptDelete } = makeFiles();
  // A second of margin, since file times can be coarser than the clock.
  const startedAt = Date.now() - 1000;
  // The account has no folder yet, which counts as an empty list and not as a failure.
  expect(await keptList(MAMA)).toEqual({ ok: true, pieces: [] });
  for (const end of ['0', '1', 'end']) {
    expect(await keptWrite(MAMA, `${NAME}.${end}`, new TextEncoder().encode(end))).toEqual({
      ok: true,
    });
  }
  expect(await keptRead('MAMA@household.test ', `${NAME}.end`)).toEqual({
    ok: true,
    bytes: new TextEncoder().encode('end'),
  });
  expect(await keptRead('papa@household.test', `${NAME}.end`)).toMatchObject({ ok: false });
  // The last name was never written; deleting it must not fail.
  await keptDelete(MAMA, [`${NAME}.0`, `${NAME}.1`, `${NAME}.7`]);
  const answer = await keptList(MAMA);
  expect(answer).toMatchObject({ ok: true, pieces: [{ name: `${NAME}.end`, bytes: 3 }] });
  expect(answer.ok && answer.pieces[0]?.writtenAt).toBeGreaterThan(startedAt);
});

it('writes, reads and deletes nothing but pieces in their folder', async () => {
  const { folder, ...files } = makeFiles();
  const bytes = new Uint8Array(1);
  // Paths that lead elsewhere, a device name of Windows, a name without an ending, and values that
  // are no names.
  for (const name of ['../profile.json', `${NAME}.0/..`, 'con.1', `${NAME}`, '', 7, null]) {
    expect(await files.keptWrite(MAMA, name, bytes)).toMatchObject({ ok: false });
    expect(await files.keptRead(MAMA, name)).toMatchObject({ ok: false });
    expect(await files.keptDelete(MAMA, [name])).toMatchObject({ ok: false });
  }
  expect(await files.keptWrite(' ', `${NAME}.0`, bytes)).toMatchObject({ ok: false });
  expect(await files.keptWrite(MAMA, `${NAME}.0`, 'text')).toMatchObject({ ok: false });
  // 4,194,305 bytes, one more than a piece may have.
  const large = new Uint8Array(4 * 1024 * 1024 + 1);
  expect(await files.keptWrite(MAMA, `${NAME}.0`, large)).toMatchObject({ ok: false });
  // Not even the account's folder exists, because the checks come before it is made.
  expect(readdirSync(folder)).toEqual([]);
});

it('leaves the rest of a full disk to texts and keys', async () => {
  // No disk has that many bytes free, so the check for room refuses even a single byte.
  const { keptWrite } = makeFiles({ spareBytes: Number.MAX_SAFE_INTEGER });
  expect(await keptWrite(MAMA, `${NAME}.0`, new Uint8Array(1))).toMatchObject({ ok: false });
});
