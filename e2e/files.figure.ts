import { randomBytes } from 'node:crypto';
import { mkdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll } from 'vitest';
import { figure } from '../bench/figure';
import { endAll, LIMIT, launch, logInAsNew, makeHome, saveAs, startServer } from './app';
import { setup } from './build';

const MEGABYTE = 1024 * 1024;
const FILM_MEGABYTES = 100;
const FILM = 'Юбилей.zip';

let removeBuild = () => {};
let mama: Awaited<ReturnType<typeof startDevice>>;
let papa: typeof mama;

beforeAll(async () => {
  removeBuild = setup();
  const server = await startServer(['mama', 'papa']);
  await server.addContacts('mama', [{ jid: 'papa@household.test', name: 'Папа' }]);
  await server.addContacts('papa', [{ jid: 'mama@household.test', name: 'Мама' }]);
  [mama, papa] = (await Promise.all(
    ['mama', 'papa'].map((user) => startDevice(user, server.chromiumFlags)),
  )) as [typeof mama, typeof mama];
  writeFileSync(join(mama.home, FILM), randomBytes(FILM_MEGABYTES * MEGABYTE));
}, 300_000);

afterAll(async () => {
  await endAll();
  removeBuild();
}, 60_000);

/** What a film takes of the memory while it is kept, sealed and sent, against its size. */
figure('file.seal.memory', {
  unit: 'MB',
  rounds: 1,
  baseline: () => FILM_MEGABYTES,
  value: () => peakMemory(mama, sendFilm),
});

/** The same while it is fetched, opened and saved. */
figure('file.open.memory', {
  unit: 'MB',
  rounds: 1,
  baseline: () => FILM_MEGABYTES,
  value: async () => {
    const message = papa.page.locator('.msg', { hasText: FILM });
    if ((await message.count()) === 0) await sendFilm();
    return peakMemory(papa, async () => {
      const path = join(papa.home, FILM);
      saveAs(papa.page, path);
      await message.locator('.msg-bubble').click({ button: 'right' });
      await papa.page.getByRole('menuitem', { name: 'Скачать' }).click();
      while (statSync(path, { throwIfNoEntry: false })?.size !== FILM_MEGABYTES * MEGABYTE) {
        await sleep(100);
      }
    });
  },
});

async function sendFilm(): Promise<void> {
  await choose(mama.page, join(mama.home, FILM));
  await mama.page.locator('.composer textarea').press('Enter');
  await papa.page.locator('.msg', { hasText: FILM }).waitFor({ timeout: 200_000 });
}

/** Playwright itself would carry the file through its own line, and no more than 50 MB of it. */
async function choose(page: Page, path: string): Promise<void> {
  const browser = await page.context().newCDPSession(page);
  const { root } = await browser.send('DOM.getDocument');
  const selector = '.composer input[type=file]';
  const { nodeId } = await browser.send('DOM.querySelector', { nodeId: root.nodeId, selector });
  await browser.send('DOM.setFileInputFiles', { files: [path], nodeId });
}

async function startDevice(user: string, flags: readonly string[]) {
  const home = makeHome();
  mkdirSync(home, { recursive: true });
  const app = launch({ home, flags });
  const page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  await logInAsNew(page, user, 'secret');
  await page.locator('.chat-row').last().click();
  return { home, page, memoryBytes: app.memoryBytes };
}

async function peakMemory(
  { memoryBytes }: Pick<typeof mama, 'memoryBytes'>,
  work: () => Promise<void>,
): Promise<number> {
  const before = memoryBytes();
  let peak = before;
  let isOver = false;
  const watch = (async () => {
    while (!isOver) {
      peak = Math.max(peak, memoryBytes());
      await sleep(200);
    }
  })();
  await work();
  isOver = true;
  await watch;
  return (peak - before) / MEGABYTE;
}
