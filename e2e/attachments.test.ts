import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { type Browser, chromium, type Locator, type Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { findChromium, QUIET_BROWSER_FLAGS } from '../scripts/chromium.mjs';
import { endAll, LIMIT, launch, logInAsNew, makeHome, saveAs, startServer } from './app';
import { APP_FOLDER } from './build';

interface TestFile {
  name: string;
  mimeType: string;
  buffer: Buffer;
}

type Line = Awaited<ReturnType<Awaited<ReturnType<typeof startServer>>['openLink']>>;

const fixture = (name: string) => readFileSync(new URL(`fixtures/${name}`, import.meta.url));

const PHOTO: TestFile = { name: 'Дача.png', mimeType: 'image/png', buffer: fixture('photo.png') };
const FILM: TestFile = { name: 'Пирог.webm', mimeType: 'video/webm', buffer: fixture('film.webm') };
const LETTER: TestFile = {
  name: 'Договор аренды.pdf',
  mimeType: 'application/pdf',
  buffer: Buffer.from('%PDF-1.4\n% Сдаётся дача с видом на озеро\n%%EOF\n'),
};
const PLAN: TestFile = {
  name: 'План участка.svg',
  mimeType: 'image/svg+xml',
  buffer: Buffer.from(
    '<svg xmlns="http://www.w3.org/2000/svg" width="60" height="40"><title>Грядки</title><rect width="60" height="40" fill="green"/></svg>',
  ),
};
const FILES = [PHOTO, PLAN, FILM, LETTER];

const LARGE = {
  name: 'Архив.zip',
  mimeType: 'application/zip',
  words: 'Юбилей бабушки. ',
  times: 500_000,
};

let browser: Browser | undefined;
afterEach(async () => {
  await browser?.close();
  await endAll();
});

/** A person at a device, and how a file gets from there to the disk. */
interface Device {
  user: string;
  page: Page;
  save(press: () => Promise<void>): Promise<Buffer>;
}

async function startDesktop(user: string, line: Line, home = makeHome()) {
  const app = launch({ home, flags: line.chromiumFlags });
  const page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  const path = join(home, 'saved');
  saveAs(page, path);
  const save = async (press: () => Promise<void>) => {
    rmSync(path, { force: true });
    await press();
    await expect.poll(() => existsSync(path), LIMIT).toBe(true);
    return readFileSync(path);
  };
  return { user, app, page, save };
}

/** In a browser, where saving is a download. */
async function startPage(user: string, line: Line): Promise<Device> {
  browser = await chromium.launch({
    executablePath: findChromium() ?? undefined,
    args: [...QUIET_BROWSER_FLAGS, ...line.chromiumFlags, '--allow-file-access-from-files'],
  });
  const page = await browser.newPage();
  page.setDefaultTimeout(LIMIT.timeout);
  await page.addInitScript(() => {
    // Its dialog is the system's own.
    Object.assign(window, { showSaveFilePicker: undefined });
  });
  await page.goto(`file://${APP_FOLDER}/dist/index.html`);
  const save = async (press: () => Promise<void>) => {
    const [download] = await Promise.all([page.waitForEvent('download'), press()]);
    return readFileSync(await download.path());
  };
  return { user, page, save };
}

const openChat = ({ page }: Device, name: string) =>
  page.locator('.chat-row').filter({ hasText: name }).click();

async function send({ page }: Device, files: TestFile[], text: string): Promise<void> {
  await page.locator('.composer input[type=file]').setInputFiles(files);
  await write({ page }, text);
}

async function write({ page }: Pick<Device, 'page'>, text: string): Promise<void> {
  await page.locator('.composer textarea').fill(text);
  await page.locator('.composer textarea').press('Enter');
}

/** Runs in the page, because so much takes long to get there. */
function dropLargeFile({ name, mimeType, words, times }: typeof LARGE): void {
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File([words.repeat(times)], name, { type: mimeType }));
  const drop = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer });
  document.querySelector('.composer')?.dispatchEvent(drop);
}

/** Sees and plays what can be, saves everything, and compares it with what was sent. */
async function receive(device: Device, files: TestFile[], text: string): Promise<void> {
  const { page, save } = device;
  await page.locator('.msg-text').getByText(text, { exact: true }).waitFor();
  const messages = page.locator('.msg:not(.mine)');
  const first = (await messages.allTextContents()).findIndex((shown) => shown.includes(text)) + 1;
  for (const [at, { name, mimeType, buffer }] of files.entries()) {
    const message = messages.nth(first + at);
    await message.scrollIntoViewIfNeeded();
    if (mimeType === 'image/png') await isSeen(message.getByAltText(name));
    if (mimeType === 'video/webm') await isPlayed(message);
    const bytes = await save(async () => {
      await message.locator('.msg-bubble').click({ button: 'right' });
      await page.getByRole('menuitem', { name: 'Скачать' }).click();
    });
    expect(bytes.equals(buffer), `${device.user}: ${name}`).toBe(true);
  }
}

async function isSeen(picture: Locator): Promise<void> {
  const width = () => picture.evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(width, LIMIT).toBe(48);
}

async function isPlayed(message: Locator): Promise<void> {
  await message.getByRole('button', { name: 'Смотреть' }).click();
  const time = () =>
    message.locator('video').evaluate((film: HTMLVideoElement) => film.currentTime);
  await expect.poll(time, LIMIT).toBeGreaterThan(0.5);
}

/** Everything that the server has written down, and everything that has passed the lines. */
function readServer(folder: string, lines: Line[]): Buffer {
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((name) => join(folder, name))
    .filter((path) => statSync(path).isFile());
  const said = lines.flatMap((line) => line.heard().map(({ text }) => Buffer.from(text)));
  return Buffer.concat([
    ...files.map((path) => readFileSync(path)),
    ...lines.map((line) => line.carried()),
    ...said,
  ]);
}

it('carries files both ways, sealed and unchanged', { timeout: 300_000 }, async () => {
  const server = await startServer(['mama', 'papa']);
  await server.addContacts('mama', [{ jid: 'papa@household.test', name: 'Папа' }]);
  await server.addContacts('papa', [{ jid: 'mama@household.test', name: 'Мама' }]);
  const line = await server.openLink({ record: true });
  const papasLine = await server.openLink({ record: true });
  const [mama, papa] = await Promise.all([
    startDesktop('mama', line),
    startPage('papa', papasLine),
  ]);
  await Promise.all([mama, papa].map(({ page, user }) => logInAsNew(page, user, 'secret')));

  await openChat(mama, 'Папа');
  await openChat(papa, 'Мама');
  await send(mama, FILES, 'Наша дача');
  await receive(papa, FILES, 'Наша дача');
  await send(papa, FILES, 'Ваша дача');
  await receive(mama, FILES, 'Ваша дача');

  await makeGroup(mama, papa);
  await send(mama, FILES, 'Дача для всех');
  await receive(papa, FILES, 'Дача для всех');
  await send(papa, FILES, 'Всем на дачу');
  await receive(mama, FILES, 'Всем на дачу');

  // The line breaks in the middle of a large one.
  const before = line.carried().length;
  await mama.page.evaluate(dropLargeFile, LARGE);
  await write(mama, 'Весь юбилей');
  await expect.poll(() => line.carried().length - before, LIMIT).toBeGreaterThan(2_000_000);
  line.cut();
  await mama.app.quit();
  line.restore();
  await startDesktop('mama', line, mama.app.home);
  const archive = { ...LARGE, buffer: Buffer.from(LARGE.words.repeat(LARGE.times)) };
  await receive(papa, [archive], 'Весь юбилей');
  expect(await papa.page.locator('.msg', { hasText: archive.name }).count()).toBe(1);

  const known = readServer(server.folder, [line, papasLine]);
  expect(known.includes('PUT /')).toBe(true);
  for (const { name, mimeType, buffer } of [...FILES, archive]) {
    for (const secret of [name, encodeURIComponent(name), mimeType, buffer.subarray(-24)]) {
      expect(known.includes(secret), `${name}: ${secret}`).toBe(false);
    }
  }
});

async function makeGroup(mama: Device, papa: Device): Promise<void> {
  const { page } = mama;
  await page.getByRole('button', { name: /^Меню/ }).click();
  await page.getByRole('menuitem', { name: 'Создать канал или чат' }).click();
  await page.getByPlaceholder('Название группы').fill('Семья');
  await page.getByRole('button', { name: 'Создать' }).click();
  await page.getByRole('button', { name: 'Пригласить' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Папа' }).click();
  await page.keyboard.press('Escape');
  await openChat(papa, 'Семья');
}
