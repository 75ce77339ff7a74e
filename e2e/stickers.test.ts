/*
 * Sends a sticker between two running applications, with a local file server answering in the
 * place of Telegram. `startTelegram` prepares the answers for one pack and returns a function that
 * adds the way to this server to Chromium's flags, so both applications must be launched with its
 * result. The test goes through the missing token, the download and the sending, then starts both
 * again in their old homes to see what was kept.
 */
import { readFileSync } from 'node:fs';
import type { Locator, Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { startFileServer } from '../server/file-server.mjs';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

const TOKEN = '123456789:AAbbCCddEEffGGhhIIjjKKllMMnnOOpp';
const API = `/bot${TOKEN}`;

const fixture = (name: string) => readFileSync(new URL(`fixtures/${name}`, import.meta.url));

const cleanUps: (() => unknown)[] = [];
afterEach(async () => {
  await endAll();
  // `splice(0)` empties the list while handing it over, so no later test stops the same server
  // twice. The applications have ended by then and ask nothing more of it.
  for (const cleanUp of cleanUps.splice(0)) await cleanUp();
});

/** Stands where the application looks for Telegram. */
async function startTelegram(
  files: Buffer[],
  { certificate }: Awaited<ReturnType<typeof startServer>>,
) {
  const json = (result: unknown) => ({ text: JSON.stringify({ ok: true, result }) });
  // The position in `files` ties the answers together: the second file is `f1` in the set,
  // `getFile` for `f1` names the path `stickers/1`, and that path holds its bytes.
  const stickers = files.map((_, at) => ({ file_id: `f${at}` }));
  const answers: Record<string, object> = {
    [`${API}/getStickerSet?name=Cats`]: json({ name: 'Cats', title: 'Коты', stickers }),
  };
  for (const [at, file] of files.entries()) {
    answers[`${API}/getFile?file_id=f${at}`] = json({ file_path: `stickers/${at}` });
    answers[`/file${API}/stickers/${at}`] = { base64: file.toString('base64') };
  }
  const identity = { cert: readFileSync(certificate.cert), key: readFileSync(certificate.key) };
  const telegram = await startFileServer(answers, identity);
  cleanUps.push(telegram.stop);
  const rule = `MAP api.telegram.org:443 127.0.0.1:${telegram.port}`;
  // The rule is joined to the existing one with a comma, because Chromium keeps just one value for
  // a switch given twice. Without such a flag in the list nothing would be redirected.
  return (flags: string[]) =>
    flags.map((flag) => (flag.startsWith('--host-resolver-rules') ? `${flag}, ${rule}` : flag));
}

async function open(app: ReturnType<typeof launch>): Promise<Page> {
  const page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  return page;
}

async function seesSticker(message: Locator): Promise<void> {
  // `naturalWidth` is 0 until the image has been decoded, so a sticker that is present but broken
  // does not pass.
  const width = () =>
    message.getByAltText('sticker').evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(width, LIMIT).toBe(48);
}

it('fetches a pack of Telegram’s and sends a sticker, which both find again', async () => {
  const server = await startServer(['mama', 'papa']);
  await server.addContacts('mama', [{ jid: 'papa@household.test', name: 'Папа' }]);
  await server.addContacts('papa', [{ jid: 'mama@household.test', name: 'Мама' }]);
  const withTelegram = await startTelegram([fixture('photo.png'), fixture('film.webm')], server);
  const flags = withTelegram(server.chromiumFlags);
  const apps = [launch({ flags }), launch({ flags })];
  const [mama, papa] = (await Promise.all(apps.map(open))) as [Page, Page];
  await Promise.all([logInAsNew(mama, 'mama', 'secret'), logInAsNew(papa, 'papa', 'secret')]);

  const button = (page: Page, name: string | RegExp) =>
    page.getByRole('button', { name, exact: true });
  await mama.locator('.chat-row', { hasText: 'Папа' }).click();
  await button(mama, 'Смайлы и стикеры').click();
  await button(mama, 'Стикеры').click();
  await button(mama, 'Добавить пак').click();
  await mama.getByLabel('Ссылка на пак').fill('https://t.me/addstickers/Cats');
  await button(mama, /Скачать/).click();
  await mama.getByText('Нет токена бота').waitFor();
  await button(mama, 'Параметры → Общие').click();
  // Both conditions must hold for one element: the button has to open the settings and also put
  // the focus into the token's field.
  await mama
    .getByLabel(/^Токен бота/)
    .and(mama.locator(':focus'))
    .fill(TOKEN);
  await mama.getByRole('dialog').getByRole('button', { name: 'Закрыть' }).click();
  await button(mama, /Скачать/).click();
  await button(mama, 'sticker-Cats_1.png').click();
  await seesSticker(mama.locator('.msg.mine'));

  await papa.locator('.chat-row', { hasText: 'Мама' }).click();
  await seesSticker(papa.locator('.msg'));

  await Promise.all(apps.map((app) => app.quit()));
  // The same homes, and no login this time: messages, pack and account have to come from what the
  // first run stored.
  const again = apps.map(({ home }) => launch({ flags, home }));
  const [mamaAgain, papaAgain] = (await Promise.all(again.map(open))) as [Page, Page];
  await mamaAgain.locator('.chat-row', { hasText: 'Папа' }).click();
  await papaAgain.locator('.chat-row', { hasText: 'Мама' }).click();
  await seesSticker(mamaAgain.locator('.msg.mine'));
  await seesSticker(papaAgain.locator('.msg'));
  await button(mamaAgain, 'Смайлы и стикеры').click();
  await button(mamaAgain, 'Стикеры').click();
  await button(mamaAgain, 'sticker-Cats_2.webm').waitFor();

  const [app] = apps;
  // The first ten characters are the number and the colon. Only the part after them is looked for,
  // so the token is also found where it was written without its number.
  expect((app?.log() ?? '') + app?.profile()).not.toContain(TOKEN.slice(10));
});
