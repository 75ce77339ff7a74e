/*
 * Plays two household scenarios with several programs on one server, each program being one device
 * of mama or papa. The first moves keys and chats to a new computer through a file with a
 * password; the second keeps the new device's own keys and sends it the chats after its code was
 * scanned. Texts written between the steps show which device can read what. The order of starts,
 * approvals and messages therefore matters: it decides what the file holds, whom it knows and what
 * must arrive later.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { doAsAsked, endAll, LIMIT, launch, logInAsNew, makeHome, saveAs, startServer } from './app';

const PASSWORD = 'синий чайник';

let server: Awaited<ReturnType<typeof startServer>>;
beforeEach(async () => {
  server = await startServer(['mama', 'papa']);
  const [mama, papa] = ['mama', 'papa'].map((user) => `${user}@${server.domain}`);
  await server.addContacts('mama', [{ jid: `${papa}`, name: 'Папа' }]);
  await server.addContacts('papa', [{ jid: `${mama}`, name: 'Мама' }]);
});
afterEach(endAll);

/**
 * Passes no home to `launch`, so a second call for the same user stands for one more device.
 * `answer` goes to the login's question about keys; the first test uses it to restore from a file.
 */
async function start(user: string, answer?: string) {
  const app = launch({ flags: server.chromiumFlags });
  const page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  await logInAsNew(page, user, 'secret', answer);
  return { app, page };
}

/**
 * For devices that get messages next: others can encrypt for a device only once its keys are
 * published, so the tests wait for this mark before anybody writes.
 */
async function startReady(user: string) {
  const started = await start(user);
  await started.app.waitForLog('MARKER|OMEMO_READY');
  return started;
}

const chatWith = (page: Page, name: string) => page.locator('.chat-row', { hasText: name });

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

async function write(page: Page, text: string): Promise<void> {
  const field = page.locator('.composer textarea');
  await field.fill(text);
  await field.press('Enter');
}

const hear = (page: Page, text: string) =>
  page.locator('.msg-text').getByText(text, { exact: true }).waitFor();

async function openKeySettings(page: Page): Promise<void> {
  await page.getByRole('button', { name: /, паспорт$/ }).click();
  await button(page, 'Параметры').click();
  const sections = page.getByRole('navigation', { name: 'Разделы параметров' });
  await sections.getByRole('button', { name: 'Шифрование' }).click();
}

async function choose(page: Page, path: string): Promise<void> {
  // The wait begins before the click and is awaited after it; begun later, it could miss the event
  // and run into the timeout.
  const chooser = page.waitForEvent('filechooser');
  await button(page, 'Выбрать файл').click();
  await (await chooser).setFiles(path);
}

/**
 * Gives the whole matched texts, id included, one for each time the log reports ready, or an empty
 * list if it never does.
 */
const deviceIds = (log: string) => log.match(/OMEMO_READY \{"deviceId":\d+\}/g) ?? [];

it('moves keys and chats to a new computer', { timeout: 300_000 }, async () => {
  const papa = await startReady('papa');
  const papasPhone = await startReady('papa');
  const old = await startReady('mama');
  await chatWith(old.page, 'Папа').click();
  for (const { page } of [papa, papasPhone]) await chatWith(page, 'Мама').click();
  await write(old.page, 'Ужин в семь');
  for (const { page } of [papa, papasPhone]) await hear(page, 'Ужин в семь');
  const phone = await startReady('mama');
  await chatWith(phone.page, 'Папа').click();
  // Mama's phone is new to both of papa's devices, so each is asked to compare it. That is settled
  // before papa writes, because the next text has to be readable on the phone as well.
  for (const { page } of [papa, papasPhone]) {
    await page.locator('.chat-notice').getByRole('button', { name: 'Сверить' }).waitFor();
    await doAsAsked(page);
  }
  await write(papa.page, 'Иду');
  for (const { page } of [old, phone]) await hear(page, 'Иду');
  // Somebody else has papa's password, and mama doesn't compare that device.
  const stranger = await startReady('papa');
  await chatWith(stranger.page, 'Мама').click();
  const question = (page: Page) => page.locator('.chat-notice').getByText('Сверить');
  // The old computer must have met the stranger before the file is saved. The restored one is
  // expected to ask the same question again further down, so the open doubt has to survive the
  // move.
  await question(old.page).waitFor();

  const path = join(makeHome(), 'mama.ocbak');
  saveAs(old.page, path);
  await openKeySettings(old.page);
  await button(old.page, 'Сохранить переезд').click();
  await old.page.getByPlaceholder('пароль бэкапа').fill(PASSWORD);
  await old.page.getByPlaceholder('ещё раз').fill(PASSWORD);
  await button(old.page, 'Сохранить файл').click();
  await old.page.getByText('Файл переезда сохранён').waitFor();
  // Closed before papa's next text, which is therefore neither in the file nor on this computer.
  // The restored one can show it only if it receives and decrypts it itself with the moved keys.
  await old.app.quit();
  // The file can't name a device that comes now.
  const late = await startReady('papa');
  await chatWith(late.page, 'Мама').click();
  await write(papa.page, 'Счастливого пути');
  await hear(phone.page, 'Счастливого пути');

  const { app, page } = await start('mama', 'Восстановить из файла');
  const password = page.getByPlaceholder('пароль бэкапа');
  // Three tries in one form: a wrong password with the whole file, the right password with a file
  // that lacks its last 500 bytes, then both right. Each failure has its own message and must
  // leave the form usable for the next try.
  await password.fill('не тот чайник');
  await choose(page, path);
  await page.getByText('Неверный пароль или файл битый').waitFor();
  await password.fill(PASSWORD);
  const cut = join(makeHome(), 'cut.ocbak');
  writeFileSync(cut, readFileSync(path).subarray(0, -500));
  await choose(page, cut);
  await page.getByText('Это не файл переезда Orvanta').waitFor();
  await choose(page, path);
  await page.getByText('Ключ восстановлен').waitFor();

  await chatWith(page, 'Папа').click();
  for (const text of ['Ужин в семь', 'Иду', 'Счастливого пути']) await hear(page, text);
  await write(papasPhone.page, 'Доехала?');
  for (const reader of [page, phone.page]) await hear(reader, 'Доехала?');
  await write(page, 'Да, это новый ноутбук');
  for (const reader of [papa, papasPhone]) await hear(reader.page, 'Да, это новый ноутбук');
  await question(page).waitFor();
  // A count doesn't wait, so it comes after papa's own devices have shown the text; asked earlier,
  // zero would prove nothing. The stranger is known from the file, the late device came after it,
  // and neither may read along.
  for (const { page: strange } of [stranger, late])
    expect(await strange.getByText('Да, это новый ноутбук').count()).toBe(0);
  const [before] = deviceIds(old.app.log());
  // The restored program has to go on as the same device. Sets ignore how often the id was logged,
  // and a log without any id fails, because an empty set differs from a set holding `undefined`.
  expect(new Set(deviceIds(app.log()))).toEqual(new Set([before]));

  // Papa's computer has its own key, and mama's file is none of its business.
  await openKeySettings(papa.page);
  await button(papa.page, 'Восстановить из файла').click();
  await papa.page.getByPlaceholder('пароль бэкапа').fill(PASSWORD);
  await choose(papa.page, path);
  await papa.page.getByText(`Файл от mama@${server.domain}, а вход как papa`).waitFor();

  // The old profile still holds the device that has moved, so now two programs use one identity. A
  // text from the old one is what makes the new one ask to close it.
  const again = launch({ home: old.app.home, flags: server.chromiumFlags });
  const oldPage = await again.page();
  oldPage.setDefaultTimeout(LIMIT.timeout);
  await chatWith(oldPage, 'Папа').click();
  await write(oldPage, 'А я ещё тут');
  await page.getByText('Закройте Orvanta на старом').first().waitFor();
});

it('sends the chats to a new computer, whose code the old one sees', {
  timeout: 300_000,
}, async () => {
  const [old, papa] = await Promise.all([start('mama'), start('papa')]);
  await Promise.all([old, papa].map(({ app }) => app.waitForLog('MARKER|OMEMO_READY')));
  await old.page.locator('.chat-row', { hasText: 'Папа' }).click();
  await papa.page.locator('.chat-row', { hasText: 'Мама' }).click();
  await write(old.page, 'Ужин в семь');
  await hear(papa.page, 'Ужин в семь');
  await write(papa.page, 'Иду');
  await hear(old.page, 'Иду');
  // The old computer has to be started again anyway: its camera picture is a launch flag, and that
  // picture exists only after the new device shows its code.
  await old.app.quit();

  const { app, page } = await start('mama');
  await app.waitForLog('MARKER|OMEMO_READY');
  await openKeySettings(page);
  await button(page, 'Получить историю (новое устройство)').click();
  await page.getByAltText('QR переноса').waitFor();
  const view = join(makeHome(), 'view.mjpeg');
  // A single JPEG is already a motion JPEG stream of one frame, and Chromium plays the file over
  // and over as the camera's picture.
  writeFileSync(view, await photograph(page));

  const flags = [...server.chromiumFlags, `--use-file-for-fake-video-capture=${view}`];
  const again = launch({ home: old.app.home, flags });
  const oldPage = await again.page();
  oldPage.setDefaultTimeout(LIMIT.timeout);
  await again.waitForLog('MARKER|OMEMO_READY');
  await openKeySettings(oldPage);
  await button(oldPage, 'Отправить историю на новое устройство').click();
  // A text could come from anybody, a picture only from the screen in front of the camera.
  await oldPage.getByLabel('Код переноса').fill(await page.getByLabel('Код переноса').inputValue());
  await button(oldPage, 'Далее').click();
  const fingerprint = await page.locator('.omemo-fingerprint').last().innerText();
  await oldPage.getByText('Сверьте отпечаток').waitFor();
  expect(await oldPage.locator('.omemo-fingerprint').last().innerText()).toBe(fingerprint);
  // The typed code leads to the right fingerprint and still doesn't allow sending. After the scan
  // below, the same device is ticked already and the button works.
  expect(await button(oldPage, 'Передать').isDisabled()).toBe(true);
  await button(oldPage, 'Назад').click();
  await button(oldPage, 'Сканировать камерой').click();
  await oldPage.getByText('оно у вас в руках').waitFor();
  expect(await oldPage.getByLabel(/^Отметить новое устройство/).isChecked()).toBe(true);
  await button(oldPage, 'Передать').click();
  // The two messages are the ones exchanged before the new device logged in, one from each side;
  // both belong to the one chat with papa, hence the counts on the receiving page.
  await oldPage.getByText('Передано сообщений: 2').waitFor();

  await page.getByText('История получена: чатов 1, сообщений 2').waitFor();
  await button(page, 'Готово').click();
  for (const device of [page, oldPage]) {
    await device.keyboard.press('Escape');
    await device.keyboard.press('Escape');
    await device.getByRole('button', { name: /^Чаты/ }).click();
    await device.locator('.chat-row', { hasText: 'Папа' }).click();
  }
  await hear(page, 'Ужин в семь');
  await hear(page, 'Иду');
  // The old one has approved the new one, and writes for it as well.
  await write(oldPage, 'Теперь нас двое');
  await hear(page, 'Теперь нас двое');
});

/** What a camera sees that somebody holds in front of the screen. */
function photograph(page: Page): Promise<Buffer> {
  // Playwright applies this style only while it takes the picture, so the page itself stays
  // straight and sharp. Tilt, blur and weak contrast keep the scan from being easier than with a
  // real camera.
  const style = `body {
    transform: perspective(1200px) rotateY(10deg) rotate(4deg);
    filter: blur(0.6px) contrast(0.8);
  }`;
  return page.screenshot({ type: 'jpeg', quality: 60, style });
}
