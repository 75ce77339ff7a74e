import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { startFileServer } from '../server/file-server.mjs';
import { endAll, LIMIT, launch, saveAs, startServer } from './app';

const FLAGS = ['--host-resolver-rules=MAP *.household.test 127.0.0.1'];

const cleanUps: (() => unknown)[] = [];

afterEach(async () => {
  await endAll();
  for (const cleanUp of cleanUps.splice(0)) await cleanUp();
});

function makeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'household-saved-'));
  cleanUps.push(() => rmSync(folder, { recursive: true }));
  return folder;
}

it('finds and trusts the server that its page finds and trusts', async () => {
  const server = await startServer([]);
  const app = launch({ flags: server.chromiumFlags });
  const page = await app.page();
  const url = server.wsUrl.replace(/^wss(.*)\/.*$/, 'https$1/nothing');
  const answer = await page.evaluate((url) => ruredazidar.netFetch({ url }), url);
  expect(answer).toMatchObject({ ok: false, status: 404 });
});

it('lets go of everything that a page has left open', async () => {
  const files = await startFileServer({ '/film': { size: 1_000_000, silentAt: 200_000 } });
  cleanUps.push(files.stop);
  const folder = makeFolder();
  writeFileSync(join(folder, 'film.mp4'), 'old');
  const app = launch({ flags: FLAGS });
  const page = await app.page();
  saveAs(page, join(folder, 'film.mp4'));
  await page.evaluate(async (url) => {
    await ruredazidar.fileFetchOpen(`${url}/film`, 0);
    const file = await ruredazidar.fileSaveOpen('film.mp4');
    if (file.ok) await ruredazidar.fileSaveWrite(file.id, new Uint8Array(1_000));
  }, files.url);
  expect(files.open()).toBe(1);
  expect(readdirSync(folder)).toHaveLength(2);
  await page.reload();
  await expect.poll(() => files.open(), LIMIT).toBe(0);
  await expect.poll(() => readdirSync(folder), LIMIT).toEqual(['film.mp4']);
  expect(readFileSync(join(folder, 'film.mp4'), 'utf8')).toBe('old');
});
