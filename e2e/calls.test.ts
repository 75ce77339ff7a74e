import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, loudness, shownFrames, startServer } from './app';

/** Nothing but the relay can carry these calls. */
const RELAY_ONLY = '--webrtc-ip-handling-policy=disable_non_proxied_udp';

let server: Awaited<ReturnType<typeof startServer>>;
let link: Awaited<ReturnType<(typeof server)['openLink']>>;
let mama: Page;
let papa: Page;
let papasComputer: ReturnType<typeof launch>;
beforeAll(async () => {
  server = await startServer(['mama', 'papa'], 'secret', { turn: true, isFrugal: true });
  await server.addContacts('mama', [{ jid: `papa@${server.domain}`, subscription: 'both' }]);
  await server.addContacts('papa', [{ jid: `mama@${server.domain}`, subscription: 'both' }]);
  link = await server.openLink();
  [mama, papa] = await Promise.all([
    startDevice('mama', [...link.chromiumFlags, RELAY_ONLY]),
    startDevice('papa', [...server.chromiumFlags, RELAY_ONLY]),
  ]);
  await chatWith(mama, 'papa').click();
});
afterAll(endAll);
afterEach(async () => {
  const end = mama.locator('.call-card').getByRole('button', { name: 'Положить трубку' });
  if (await end.isVisible()) await end.click();
  for (const page of [mama, papa]) await page.locator('.call-card').waitFor({ state: 'detached' });
});

async function startDevice(user: string, flags: readonly string[]): Promise<Page> {
  const app = launch({ flags });
  if (user === 'papa') papasComputer = app;
  const page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  await logInAsNew(page, user, 'secret');
  while (!app.log().includes('MARKER|OMEMO_READY')) await page.waitForTimeout(50);
  return page;
}

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).click();
const chatWith = (page: Page, name: string) =>
  page.locator('.chat-row').filter({ has: page.locator('.chat-row-name', { hasText: name }) });

it('lets mama and papa talk, and read the same code', async () => {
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
  await press(mama, 'Позвонить');
  await press(papa, 'Ответить');
  await press(mama, 'Включить камеру');
  await expect.poll(() => shownFrames(papa), LIMIT).toBeGreaterThan(5);
  await press(papa, 'Включить камеру');
  await expect.poll(() => shownFrames(mama), LIMIT).toBeGreaterThan(5);
});

it('shows the window or screen that was picked, until it is stopped', async () => {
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

it('brings sound and picture back after the other computer has slept', async () => {
  await press(mama, 'Позвонить');
  await press(papa, 'Ответить');
  for (const page of [mama, papa]) await press(page, 'Включить камеру');
  for (const page of [mama, papa])
    await expect.poll(() => shownFrames(page), LIMIT).toBeGreaterThan(5);
  await papasComputer.sleep(14_000);
  for (const page of [mama, papa]) {
    const before = await shownFrames(page);
    await expect.poll(() => shownFrames(page), LIMIT).toBeGreaterThan(before + 5);
    await expect.poll(() => loudness(page), LIMIT).toBeGreaterThan(0.01);
  }
});

it('ends for both when somebody hangs up without a line to the server', async () => {
  await press(mama, 'Позвонить');
  await press(papa, 'Ответить');
  for (const page of [mama, papa]) await page.locator('.call-cipher b').waitFor();
  link.cut();
  await mama.waitForTimeout(2000);
  await mama.locator('.call-tools').getByRole('button', { name: 'Положить трубку' }).click();
  link.restore();
  await papa.getByText('Разговор окончен').waitFor();
});
