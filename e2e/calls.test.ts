import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

let server: Awaited<ReturnType<typeof startServer>>;
beforeEach(async () => {
  server = await startServer(['mama', 'papa']);
  await server.addContacts('mama', [{ jid: `papa@${server.domain}`, subscription: 'both' }]);
  await server.addContacts('papa', [{ jid: `mama@${server.domain}`, subscription: 'both' }]);
});
afterEach(endAll);

async function startDevice(user: string): Promise<Page> {
  const app = launch({ flags: server.chromiumFlags });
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
