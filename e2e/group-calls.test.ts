import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { doAsAsked, endAll, LIMIT, launch, logInAsNew, startServer } from './app';

const FAMILY = { mama: 'Мама', papa: 'Папа', anna: 'Анна' };
/** Nothing but the relay can carry these calls. */
const RELAY_ONLY = '--webrtc-ip-handling-policy=disable_non_proxied_udp';

let server: Awaited<ReturnType<typeof startServer>>;
let link: Awaited<ReturnType<(typeof server)['openLink']>>;
beforeAll(async () => {
  const people = Object.entries(FAMILY);
  server = await startServer(Object.keys(FAMILY), 'secret', { turn: true, isFrugal: true });
  link = await server.openLink();
  for (const [user] of people) {
    const others = people.filter(([other]) => other !== user);
    const contacts = others.map(([other, name]) => ({ jid: `${other}@${server.domain}`, name }));
    await server.addContacts(user, contacts);
  }
});
afterAll(endAll);

it('lets a family talk in its group, also those who are there with two devices', {
  timeout: 400_000,
}, async () => {
  const [mama, laptop] = await Promise.all([startDevice('mama'), startDevice('mama')]);
  const [papa, anna] = await Promise.all([
    startDevice('papa', link.chromiumFlags),
    startDevice('anna'),
  ]);
  await makeGroup(mama, ['Папа', 'Анна']);
  for (const page of [papa, anna, laptop]) await chatInList(page).click();
  for (const page of [mama, papa, anna, laptop]) await doAsAsked(page);
  for (const page of [mama, papa, anna, laptop]) await doAsAsked(page);

  await press(mama, 'Войти в звонок');
  await papa.getByRole('log').getByText('Начался групповой звонок').waitFor();
  await press(papa, /^Войти в звонок/);
  await press(laptop, /^Войти в звонок/);
  for (const page of [mama, papa, laptop]) await hears(page, 2);
  await press(anna, /^Войти в звонок/);
  for (const page of [mama, papa, laptop, anna]) await hears(page, 3);

  // Everybody's way to everybody is gone at once, and for one the line to the server with it.
  link.freeze();
  await server.replaceRelay();
  await mama.waitForTimeout(8_000);
  link.restore();
  for (const page of [mama, papa, laptop, anna]) await hears(page, 3);

  await mama.locator('.call-card').getByRole('button', { name: 'В чат' }).click();
  await press(mama, 'Участники');
  await press(mama, 'Убрать из чата: Анна');
  await mama.getByRole('dialog').getByRole('button', { name: 'Убрать' }).click();
  await anna.locator('.call-card').waitFor({ state: 'detached' });
  for (const page of [mama, papa, laptop]) await hears(page, 2);
});

async function startDevice(user: string, flags: readonly string[] = server.chromiumFlags) {
  const app = launch({ flags: [...flags, RELAY_ONLY] });
  const page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  await logInAsNew(page, user, 'secret');
  await app.waitForLog('MARKER|OMEMO_READY');
  return page;
}

const press = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name }).first().click();
const chatInList = (page: Page) => page.locator('.chat-row').filter({ hasText: 'Семья' });

async function makeGroup(page: Page, people: readonly string[]): Promise<void> {
  await page.getByRole('button', { name: /^Меню/ }).click();
  await page.getByRole('menuitem', { name: 'Создать канал или чат' }).click();
  await page.getByPlaceholder('Название группы').fill('Семья');
  await page.getByRole('button', { name: 'Создать' }).click();
  await page.getByRole('button', { name: 'Пригласить' }).click();
  for (const name of people) {
    const person = page.getByRole('dialog').getByRole('button', { name });
    await person.click();
    await person.waitFor({ state: 'hidden' });
  }
  await page.keyboard.press('Escape');
}

/** Waits until so many others sound at once in this device's loudspeaker. */
async function hears(page: Page, count: number): Promise<void> {
  await expect.poll(() => soundingVoices(page), LIMIT).toBe(count);
}

/** How many of the others' voices rise above silence within a second. */
function soundingVoices(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const context = new AudioContext();
    const voices = [...document.querySelectorAll('audio')].flatMap(({ srcObject }) => {
      if (!(srcObject instanceof MediaStream) || srcObject.getAudioTracks().length === 0) return [];
      const analyser = context.createAnalyser();
      context.createMediaStreamSource(srcObject).connect(analyser);
      return { analyser, loudest: 0 };
    });
    const samples = new Float32Array(2048);
    for (let look = 0; look < 25; look++) {
      await new Promise((resolve) => setTimeout(resolve, 40));
      for (const voice of voices) {
        voice.analyser.getFloatTimeDomainData(samples);
        voice.loudest = Math.max(voice.loudest, ...samples);
      }
    }
    await context.close();
    return voices.filter(({ loudest }) => loudest > 0.01).length;
  });
}
