import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

let server: Awaited<ReturnType<typeof startServer>>;
beforeEach(async () => {
  server = await startServer(['mama', 'papa'], 'secret', { turn: true });
  await server.addContacts('mama', [{ jid: `papa@${server.domain}`, subscription: 'both' }]);
  await server.addContacts('papa', [{ jid: `mama@${server.domain}`, subscription: 'both' }]);
});
afterEach(endAll);

async function startDevice(user: string, flags = server.chromiumFlags): Promise<Page> {
  const app = launch({ flags });
  const page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  await logInAsNew(page, user, 'secret');
  await app.waitForLog('MARKER|OMEMO_READY');
  return page;
}

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).click();
const chatWith = (page: Page, name: string) =>
  page.locator('.chat-row').filter({ has: page.locator('.chat-row-name', { hasText: name }) });

it('says why a device that nobody has compared yet does not ring', async () => {
  const [mama, papa] = await Promise.all([startDevice('mama'), startDevice('papa')]);
  await chatWith(papa, 'mama').click();
  await press(papa, 'Позвонить');
  await press(mama, 'Отклонить');
  const tablet = await startDevice('mama');
  await chatWith(tablet, 'papa').click();
  await press(tablet, 'Позвонить');
  await papa.getByText('Вам звонили с нового устройства: mama').waitFor();
  expect(await papa.getByRole('button', { name: 'Ответить' }).count()).toBe(0);

  await tablet.locator('.call-tools').getByRole('button', { name: 'Положить трубку' }).click();
  await press(tablet, /^Link$/);
  await press(tablet, /^papa$/);
  await press(tablet, /^papa\. /);
  await papa.getByText('К вам хотели подключиться с нового устройства: mama').waitFor();
});

it('rings on every device until one answers or declines, and is missed when none does', async () => {
  const [phone, tablet] = [await startDevice('papa'), await startDevice('papa')];
  const mama = await startDevice('mama');
  await chatWith(mama, 'papa').click();
  for (const page of [phone, tablet]) await chatWith(page, 'mama').click();
  const answer = (page: Page) => page.getByRole('button', { name: 'Ответить' });
  const silent = (page: Page) => answer(page).waitFor({ state: 'detached' });
  const missed = (page: Page) => page.locator('.msg-call').count();
  const ring = async () => {
    await press(mama, 'Позвонить');
    await Promise.all([phone, tablet].map((page) => answer(page).waitFor()));
  };

  await ring();
  await answer(phone).click();
  await Promise.all([silent(tablet), mama.locator('.call-cipher b').waitFor()]);
  await mama.locator('.call-tools').getByRole('button', { name: 'Положить трубку' }).click();
  await phone.locator('.call-card').waitFor({ state: 'detached' });

  await ring();
  await press(tablet, 'Отклонить');
  await phone.getByText('Отклонили на другом устройстве').waitFor();
  await Promise.all([silent(phone), mama.locator('.call-card').waitFor({ state: 'detached' })]);
  expect(await Promise.all([phone, tablet].map(missed))).toEqual([0, 0]);

  // Where there is no microphone, another device can still answer.
  await phone.evaluate(() => {
    const refuse = () => Promise.reject(new DOMException('', 'NotFoundError'));
    Object.assign(navigator.mediaDevices, { getUserMedia: refuse });
  });
  await ring();
  await answer(phone).click();
  await phone.getByText('Микрофон не найден').first().waitFor();
  await answer(tablet).click();
  await mama.locator('.call-cipher b').waitFor();
  await mama.locator('.call-tools').getByRole('button', { name: 'Положить трубку' }).click();
  await phone.locator('.call-card').getByRole('button', { name: 'Закрыть' }).last().click();
  await phone.evaluate(() => Reflect.deleteProperty(navigator.mediaDevices, 'getUserMedia'));
  expect(await Promise.all([phone, tablet].map(missed))).toEqual([0, 0]);

  // Both at once: one of them talks.
  await ring();
  await Promise.all([phone, tablet].map((page) => answer(page).click()));
  await mama.locator('.call-cipher b').waitFor();
  const talking = () =>
    Promise.all([phone, tablet].map((page) => page.locator('.call-card').count()));
  await expect.poll(async () => (await talking()).toSorted(), LIMIT).toEqual([0, 1]);
  await mama.locator('.call-tools').getByRole('button', { name: 'Положить трубку' }).click();
  await expect.poll(talking, LIMIT).toEqual([0, 0]);

  await ring();
  await mama.locator('.call-tools').getByRole('button', { name: 'Положить трубку' }).click();
  await Promise.all([phone, tablet].map((page) => page.locator('.msg-call').waitFor()));
});
