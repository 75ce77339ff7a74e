/*
 * Plays a family's first day with six devices for three accounts, whose clocks disagree and whose
 * lines fail. startDevice gives each its own application, clock and line; the small helpers act on
 * such a device, and talk moves a group conversation forward one text at a time. The test builds
 * the group, adds second devices, interrupts lines, restarts one device, and finally compares what
 * all of them show. Later counts depend on the exact texts written before.
 */
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { doAsAsked, endAll, LIMIT, launch, logInAsNew, startServer } from './app';

const HOUR_MS = 60 * 60_000;

let server: Awaited<ReturnType<typeof startServer>>;
beforeEach(async () => {
  server = await startServer(['mama', 'papa', 'baba'], 'secret', { isFrugal: true });
});
afterEach(endAll);

/** A computer of its own, with a clock and a line that may be wrong. */
async function startDevice(user: string, clockAheadMs = 0) {
  const line = await server.openLink();
  let app = launch({ flags: line.chromiumFlags });
  let page = await open();
  await logInAsNew(page, user, 'secret');
  await app.waitForLog('MARKER|OMEMO_READY');

  /** The page begins once more, with the device's own clock. */
  async function open(): Promise<Page> {
    const opened = await app.page();
    opened.setDefaultTimeout(LIMIT.timeout);
    if (clockAheadMs !== 0) {
      // The script takes effect only in documents loaded after it, hence the reload. It happens
      // before the login, so the session begins with the shifted clock.
      await opened.addInitScript(shiftClock, clockAheadMs);
      await opened.reload();
    }
    return opened;
  }

  return {
    name: user,
    line,
    // A getter, because restart replaces the page. Helpers that take it from the device at each
    // call get the current one; a page kept from before a restart would be closed.
    get page() {
      return page;
    },
    async restart(): Promise<void> {
      // The line is cut before quitting and restored only once the new page is open, so the device
      // starts offline and must catch up on what it missed.
      line.cut();
      await app.quit();
      app = launch({ home: app.home, flags: line.chromiumFlags });
      page = await open();
      line.restore();
    },
  };
}

type Device = Awaited<ReturnType<typeof startDevice>>;

/** Runs in the page, before anything of the application. */
function shiftClock(aheadMs: number): void {
  const RealDate = Date;
  // Only the current time is shifted: new Date() and Date.now() move, while a date built from
  // given parts stays as it is. With -180,000 the device lives three minutes in the past.
  class ShiftedDate extends RealDate {
    constructor(...parts: unknown[]) {
      // @ts-expect-error: whatever the caller gives, as the real one takes it
      super(...(parts.length > 0 ? parts : [RealDate.now() + aheadMs]));
    }
    static override now = () => RealDate.now() + aheadMs;
  }
  globalThis.Date = ShiftedDate as DateConstructor;
}

/**
 * Looks for the name in its own element, since the rest of a row may contain the same word.
 */
const row = ({ page }: Device, chat: string) =>
  page.locator('.chat-row').filter({ has: page.locator('.chat-row-name', { hasText: chat }) });

const openChat = (device: Device, chat: string) => row(device, chat).click();

async function write({ page }: Device, text: string): Promise<void> {
  const field = page.locator('.composer textarea');
  await field.fill(text);
  await field.press('Enter');
}

const texts = ({ page }: Device) => page.locator('.msg-text').allInnerTexts();

async function addPerson(device: Device, name: string): Promise<void> {
  const { page } = device;
  await page.getByRole('button', { name: /^Меню: новый разговор/ }).click();
  await page.getByRole('menuitem', { name: 'Поиск контактов' }).click();
  const address = page.getByPlaceholder('адрес: имя@сервер');
  await address.fill(name);
  await address.press('Enter');
  await row(device, name).waitFor();
}

/**
 * Needs the whole text: a short one such as 'Я' would otherwise also be found inside 'Застрял на
 * мосту'.
 */
const hear = ({ page }: Device, text: string) =>
  page.locator('.msg-text').getByText(text, { exact: true }).waitFor();

/** Not a lock in place of what was said before the device was there. */
const isReadable = (text: string) => !text.startsWith('🔒');

/** Who writes what, one after the other, each once everybody has the text before. */
async function talk(everybody: Device[], words: [Device, string][]): Promise<void> {
  for (const [device, text] of words) {
    // On a slow line somebody hears late of a device that has just come.
    await doAsAsked(device.page);
    await write(device, text);
    await Promise.all(everybody.map((other) => hear(other, text)));
  }
}

it('walks a family of three through its first day', { timeout: 600_000 }, async () => {
  const mama = await startDevice('mama');
  await addPerson(mama, 'papa');
  await addPerson(mama, 'baba');
  await mama.page.getByRole('button', { name: /^Меню: новый разговор/ }).click();
  await mama.page.getByRole('menuitem', { name: 'Создать канал или чат' }).click();
  await mama.page.getByPlaceholder('Название группы').fill('Семья');
  await mama.page.getByRole('button', { name: 'Создать' }).click();
  await mama.page.getByRole('button', { name: 'Пригласить' }).click();
  for (const name of ['papa', 'baba']) {
    const person = mama.page.getByRole('dialog').getByRole('button', { name });
    await person.click();
    await person.getByText('позвать снова').waitFor();
  }
  await mama.page.keyboard.press('Escape');
  await doAsAsked(mama.page);
  await mama.page.getByText('3 в группе').waitFor();
  await write(mama, 'Ужин в семь');

  const papa = await startDevice('papa', HOUR_MS);
  const baba = await startDevice('baba', -HOUR_MS);
  const first = [mama, papa, baba];
  for (const device of [papa, baba]) {
    await device.page.getByRole('button', { name: 'Принять' }).click();
    await openChat(device, 'Семья');
    await doAsAsked(device.page);
  }
  await talk(first, [
    [papa, 'Буду в шесть'],
    [baba, 'Испеку пирог'],
    [mama, 'С вишней!'],
  ]);

  const second = await Promise.all([
    startDevice('mama', -3 * 60_000),
    startDevice('papa'),
    startDevice('baba', 26 * HOUR_MS),
  ]);
  const [mamaPhone, papaPhone, babaPhone] = second;
  const all = [...first, ...second];
  for (const device of second) await openChat(device, 'Семья');
  for (const device of all) await doAsAsked(device.page);
  await talk(all, [
    [mamaPhone, 'Кто купит вишню?'],
    [papa, 'Я'],
    [babaPhone, 'Килограмм'],
    [mama, 'И сливки'],
    [papaPhone, 'Хорошо'],
    [baba, 'Спасибо'],
  ]);

  papa.line.cut();
  babaPhone.line.freeze();
  await write(papa, 'Застрял на мосту');
  await write(babaPhone, 'Пирог в духовке');
  await write(mama, 'Ждём');
  // The connected devices must have this text before the two lines return, so it is certain to
  // have arrived ahead of the two delayed ones.
  await Promise.all([mamaPhone, papaPhone, baba].map((device) => hear(device, 'Ждём')));
  papa.line.restore();
  babaPhone.line.restore();
  const late = ['Застрял на мосту', 'Пирог в духовке', 'Ждём'];
  for (const text of late) await Promise.all(all.map((device) => hear(device, text)));

  // Not awaited yet: the line is cut at once, and the next two texts are written while this device
  // is restarting.
  const restarted = baba.restart();
  await write(mamaPhone, 'Купите хлеба');
  await hear(papaPhone, 'Купите хлеба');
  await write(papaPhone, 'Уже');
  await restarted;
  await openChat(baba, 'Семья');
  await Promise.all(all.map((device) => hear(device, 'Уже')));

  const asServed = (await texts(mamaPhone)).filter(isReadable);
  // Mama's second device can read what was written since it joined: six texts of the talk, three
  // around the broken lines and two during the restart, 6 + 3 + 2 = 11.
  expect(asServed).toHaveLength(11);
  for (const device of all) {
    // What waited for its line may stand where it was written.
    const others = (text: string) => isReadable(text) && !late.includes(text);
    // Without the three late texts 8 of the 11 remain. The older devices also show the talk from
    // before, so only their last 8 are compared. The late ones are merely counted, because their
    // place may differ between devices.
    const shown = (await texts(device)).filter(others).slice(-8);
    expect(shown, device.name).toEqual(asServed.filter(others));
    expect((await texts(device)).filter((text) => late.includes(text))).toHaveLength(3);
  }

  await openChat(mamaPhone, 'baba');
  await write(mamaPhone, 'Рецепт дашь?');
  await write(mamaPhone, 'Тот, с вишней');
  for (const device of [baba, babaPhone]) {
    await row(device, 'mama').getByLabel('непрочитанных: 2').waitFor();
  }
  await openChat(babaPhone, 'mama');
  // Reading on one device must clear the count on the person's other one, which has not opened
  // this chat.
  await row(baba, 'mama').getByLabel('непрочитанных: 2').waitFor({ state: 'detached' });
  await openChat(mama, 'baba');
  // Mama's first device wrote neither text, yet it must show both in order, as they were sent from
  // her other one.
  expect(await texts(mama)).toEqual(['Рецепт дашь?', 'Тот, с вишней']);
});
