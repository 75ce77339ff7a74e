import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { findChromium, QUIET_BROWSER_FLAGS } from '../scripts/chromium.mjs';
import { endAll, LIMIT, launch, logInAsNew, makeHome, openChat, speak, startServer } from './app';
import { APP_FOLDER } from './build';

const fixture = (name: string) => readFileSync(new URL(`fixtures/${name}`, import.meta.url));
const FILES = [
  { name: 'Дача.png', mimeType: 'image/png', buffer: fixture('photo.png') },
  { name: 'Пирог.webm', mimeType: 'video/webm', buffer: fixture('film.webm') },
];

let browser: BrowserContext | undefined;
afterEach(async () => {
  await browser?.close();
  await endAll();
});

it('shows photos, films and voices after the server has dropped them, also offline', {
  timeout: 300_000,
}, async () => {
  const server = await startServer(['mama', 'papa']);
  await server.addContacts('mama', [{ jid: 'papa@household.test', name: 'Папа' }]);
  await server.addContacts('papa', [{ jid: 'mama@household.test', name: 'Мама' }]);
  const mamasLine = await server.openLink();
  const papasHome = makeHome();

  const app = launch({ flags: mamasLine.chromiumFlags });
  const mama = await app.page();
  mama.setDefaultTimeout(LIMIT.timeout);
  const papa = await openBrowser(papasHome, server.chromiumFlags);
  await Promise.all([logInAsNew(mama, 'mama', 'secret'), logInAsNew(papa, 'papa', 'secret')]);
  await openChat(mama, 'Папа');
  await openChat(papa, 'Мама');
  await mama.locator('.composer input[type=file]').setInputFiles(FILES);
  await mama.locator('.composer textarea').press('Enter');
  await speak(mama);
  await lookAtAll(papa);

  const uploads = join(server.folder, 'data', 'share%2ehousehold%2etest', 'http_file_share');
  const sealed = readAll(uploads);
  expect(sealed).toHaveLength(3);
  await app.quit();
  await browser?.close();
  rmSync(uploads, { recursive: true });
  mamasLine.cut();

  const again = launch({ home: app.home, flags: mamasLine.chromiumFlags });
  const mamaAgain = await again.page();
  mamaAgain.setDefaultTimeout(LIMIT.timeout);
  await openChat(mamaAgain, 'Папа');
  await lookAtAll(mamaAgain);
  const papaAgain = await openBrowser(papasHome, server.chromiumFlags);
  // A browser keeps no password.
  await papaAgain.locator('input[type=password]').fill('secret');
  await papaAgain.locator('input[type=password]').press('Enter');
  await openChat(papaAgain, 'Мама');
  await lookAtAll(papaAgain);

  // A copy of the disk tells no more than the server's own.
  const missing = () => {
    const kept = readAll(join(again.data, 'files'));
    return sealed.filter((file) => !kept.some((other) => other.equals(file))).length;
  };
  expect(missing()).toBe(0);
  await mamaAgain.getByAltText('Дача.png').click({ button: 'right' });
  await mamaAgain.getByRole('menuitem', { name: 'Удалить у меня' }).click();
  await mamaAgain.getByRole('button', { name: 'Удалить', exact: true }).click();
  await expect.poll(missing, LIMIT).toBe(1);
});

async function openBrowser(home: string, flags: readonly string[]): Promise<Page> {
  browser = await chromium.launchPersistentContext(home, {
    executablePath: findChromium() ?? undefined,
    args: [...QUIET_BROWSER_FLAGS, ...flags, '--allow-file-access-from-files'],
  });
  const page = await browser.newPage();
  page.setDefaultTimeout(LIMIT.timeout);
  await page.goto(`file://${APP_FOLDER}/dist/index.html`);
  return page;
}

/** The photo is drawn, the film plays, and so does the voice. */
async function lookAtAll(page: Page): Promise<void> {
  const photo = page.getByAltText('Дача.png');
  const width = () => photo.evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(width, LIMIT).toBe(48);
  await page.getByRole('button', { name: 'Смотреть' }).click();
  const film = page.getByLabel('Пирог.webm');
  const time = () => film.evaluate((video: HTMLVideoElement) => video.currentTime);
  await expect.poll(time, LIMIT).toBeGreaterThan(0.5);
  await page.getByRole('button', { name: 'Слушать' }).click();
  await page.getByRole('button', { name: 'Пауза' }).waitFor();
}

/** The contents of all files below a folder. */
function readAll(folder: string): Buffer[] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name)));
}
