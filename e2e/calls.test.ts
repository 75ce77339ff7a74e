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

it('lets mama and papa talk, and read the same code', async () => {
  const [mama, papa] = await Promise.all([startDevice('mama'), startDevice('papa')]);
  await chatWith(mama, 'papa').click();
  await press(mama, 'Позвонить');
  await papa.getByRole('button', { name: 'Ответить' }).waitFor();
  await press(papa, 'Ответить');
  const codes = [mama, papa].map((page) => page.locator('.call-cipher b').innerText());
  const [code, other] = await Promise.all(codes);
  expect(code).toMatch(/^\d{3} \d{3}$/);
  expect(other).toBe(code);
  await press(mama, 'В чат – звонок продолжается');
  await press(papa, 'Положить трубку');
  await mama.locator('.call-bar').waitFor({ state: 'detached' });
});

it('shows what the others show', async () => {
  const [mama, papa] = await Promise.all([startDevice('mama'), startDevice('papa')]);
  await chatWith(mama, 'papa').click();
  await press(mama, 'Позвонить');
  await press(papa, 'Ответить');
  await press(mama, 'Включить камеру');
  await papa.locator('.call-picture video').first().waitFor();
  await press(papa, 'Включить камеру');
});

it('shows the window or screen that was picked, until it is stopped', async () => {
  const [mama, papa] = await Promise.all([startDevice('mama'), startDevice('papa')]);
  await chatWith(mama, 'papa').click();
  await press(mama, 'Позвонить');
  await press(papa, 'Ответить');
  await press(mama, 'Показать экран');
  const picker = mama.getByRole('dialog', { name: 'Демонстрация экрана' });
  expect(await picker.getByRole('button', { name: 'Начать трансляцию' }).isDisabled()).toBe(true);
  await picker.getByRole('button', { name: 'Фотографии' }).click();
  await press(mama, 'Начать трансляцию');
  await expect.poll(() => strongestColor(papa), LIMIT).toBe('green');
  await press(mama, 'Сменить экран');
  await picker.getByText('Весь экран').click();
  await picker.getByRole('button', { name: 'Экран 2' }).dblclick();
  await expect.poll(() => strongestColor(papa), LIMIT).toBe('red');
  await press(mama, 'Сменить экран');
  await picker.getByRole('button', { name: 'Остановить' }).click();
  await expect.poll(() => strongestColor(papa), LIMIT).toBe('none');
});

/** Of the pictures in the window. */
function strongestColor(page: Page): Promise<string> {
  return page.evaluate(() => {
    const context = new OffscreenCanvas(1, 1).getContext('2d');
    const shown = [...document.querySelectorAll('video')].find(({ videoWidth }) => videoWidth > 0);
    if (!shown || !context) return 'none';
    context.drawImage(shown, 0, 0);
    const [red = 0, green = 0, blue = 0] = context.getImageData(0, 0, 1, 1).data;
    if (red > 2 * Math.max(green, blue)) return 'red';
    return green > 2 * Math.max(red, blue) ? 'green' : 'another';
  });
}

it('goes on after the relay has died under it, also together with the line to the server', async () => {
  const link = await server.openLink();
  // Nothing but the relay can carry this call.
  const relayOnly = '--webrtc-ip-handling-policy=disable_non_proxied_udp';
  const [mama, papa] = await Promise.all([
    startDevice('mama', [...link.chromiumFlags, relayOnly]),
    startDevice('papa', [...server.chromiumFlags, relayOnly]),
  ]);
  await chatWith(mama, 'papa').click();
  await press(mama, 'Позвонить');
  await press(papa, 'Ответить');
  const state = (page: Page) => page.locator('.call-card header [role=status]').innerText();
  for (const isLineCut of [false, true]) {
    for (const page of [mama, papa])
      await expect.poll(() => state(page), LIMIT).toContain('На линии');
    if (isLineCut) link.freeze();
    await server.replaceRelay();
    await expect.poll(() => state(mama), LIMIT).toContain('Восстанавливаем');
    if (isLineCut) {
      await mama.waitForTimeout(3000);
      link.restore();
    }
  }
  for (const page of [mama, papa])
    await expect.poll(() => state(page), LIMIT).toContain('На линии');
});

it('ends for both when somebody hangs up without a line to the server', async () => {
  const link = await server.openLink();
  const [mama, papa] = await Promise.all([
    startDevice('mama', link.chromiumFlags),
    startDevice('papa'),
  ]);
  await chatWith(mama, 'papa').click();
  await press(mama, 'Позвонить');
  await press(papa, 'Ответить');
  for (const page of [mama, papa]) await page.locator('.call-cipher b').waitFor();
  link.cut();
  await mama.waitForTimeout(2000);
  await mama.locator('.call-tools').getByRole('button', { name: 'Положить трубку' }).click();
  link.restore();
  await papa.getByText('Разговор окончен').waitFor();
});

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
  await Promise.all([silent(phone), mama.locator('.call-card').waitFor({ state: 'detached' })]);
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
