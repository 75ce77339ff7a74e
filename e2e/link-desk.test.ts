import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { linkVirtualKey } from '../src/common/link-keys';
import { endAll, LIMIT, logInAsNew, saveAs } from './app';
import { closePhones, openOnPhone } from './phones';
import {
  allowAll,
  button,
  type Computer,
  call,
  picture,
  placeOf,
  startTwoComputers,
} from './two-computers';

const PIN = /^[\d ]+$/;

/** By their places on a Russian keyboard. */
const LETTERS = [
  ...['KeyF', 'Comma', 'KeyD', 'KeyU', 'KeyL', 'KeyT', 'Backquote', 'Semicolon', 'KeyP', 'KeyB'],
  ...['KeyQ', 'KeyR', 'KeyK', 'KeyV', 'KeyY', 'KeyJ', 'KeyG', 'KeyH', 'KeyC', 'KeyN', 'KeyE'],
  ...['KeyA', 'BracketLeft', 'KeyW', 'KeyX', 'KeyI', 'KeyO', 'BracketRight', 'KeyS', 'KeyM'],
  ...['Quote', 'Period', 'KeyZ'],
];

let misha: Computer;
let baba: Computer;
let server: Awaited<ReturnType<typeof startTwoComputers>>['server'];
beforeAll(async () => {
  ({ misha, baba, server } = await startTwoComputers());
});
afterAll(async () => {
  await closePhones();
  await endAll();
});

/** Takes each other's files; the dialogs open in whichever window has the focus. */
function keepFiles(page: Page, path: string): void {
  for (const one of page.context().pages()) saveAs(one, path);
}

/** Of the picture in this window. */
function color(page: Page): Promise<string> {
  return picture(page).evaluate((shown: HTMLVideoElement) => {
    const context = new OffscreenCanvas(1, 1).getContext('2d');
    context?.drawImage(shown, 0, 0);
    const [red = 0, green = 0, blue = 0] = context?.getImageData(0, 0, 1, 1).data ?? [];
    if (red > 2 * Math.max(green, blue)) return 'red';
    return blue > 2 * Math.max(red, green) ? 'blue' : 'none';
  });
}

async function clickAt(desk: Page, x: number, y: number): Promise<void> {
  await desk.mouse.click(...(await placeOf(desk, x, y)));
}

const copy = ({ page }: Computer, text: string) =>
  page.evaluate((copied) => ruredazidar.clipboardWriteText(copied), text);
const copied = ({ page }: Computer) => page.evaluate(() => ruredazidar.clipboardReadText());

async function pressEnter(desk: Page): Promise<string | undefined> {
  await desk.keyboard.press('Enter');
  await desk.waitForTimeout(100);
  return baba.orders().at(-1);
}

it('lets Misha see, move and type on the computer of his grandmother', async () => {
  const own = await call(misha, baba);
  await button(baba.page, 'Принять').click();
  await own.getByText('Ждём, пока на компьютере выберут монитор.').waitFor();
  await button(baba.page, 'Экран 2').click();
  await expect.poll(() => color(own), LIMIT).toBe('red');
  await clickAt(own, 0.5, 0.5);
  await copy(misha, 'пароль');
  await button(baba.page, 'Разрешить управление').click();
  await own.getByText('Можно двигать мышь по картинке.').waitFor();

  // What moves the other computer doesn't need the main window.
  await misha.page.evaluate(() => ruredazidar.windowMinimize());
  await clickAt(own, 0, 0);
  await clickAt(own, 1, 1);
  for (const code of [...LETTERS, 'Escape']) await own.keyboard.press(code);
  const typed = [...LETTERS, 'Escape'].map(linkVirtualKey);
  const clicks = (orders: string[]) => orders.filter((order) => order.startsWith('click'));
  const keys = (orders: string[]) => orders.filter((order) => order.startsWith('key'));
  await expect
    .poll(() => keys(baba.orders()), LIMIT)
    .toEqual(typed.flatMap((vk) => [`key ${vk} true`, `key ${vk} false`]));
  expect(clicks(baba.orders())).toEqual([
    ...['click -2880 0 1', 'click -2880 0 2', 'click -2 1618 1', 'click -2 1618 2'],
  ]);

  await button(own, 'Экран 1').click();
  await own.getByRole('button', { name: 'Экран 1', pressed: true }).waitFor();
  await expect.poll(() => color(own), LIMIT).toBe('blue');
  await clickAt(own, 1, 1);
  await expect.poll(() => clicks(baba.orders()).at(-1), LIMIT).toBe('click 1919 1079 2');

  expect(await copied(baba)).toBe('');
  await copy(misha, 'рецепт');
  await expect.poll(() => copied(baba), LIMIT).toBe('рецепт');
  await copy(baba, 'спасибо');
  await expect.poll(() => copied(misha), LIMIT).toBe('спасибо');

  await picture(own).focus();
  await own.keyboard.down('ShiftLeft');
  await server.replaceRelay();
  await expect.poll(() => baba.orders().at(-1), LIMIT).toBe('key 160 false');
  await own.keyboard.up('ShiftLeft');
  // Whoever was allowed to goes on where the line broke.
  await button(baba.page, 'Запретить управление')
    .and(baba.page.locator('[aria-busy=false]'))
    .waitFor();
  await expect.poll(() => pressEnter(own), LIMIT).toBe('key 13 false');

  // The page begins anew in the middle of a combination of keys.
  await own.keyboard.down('ControlLeft');
  await expect.poll(() => baba.orders().at(-1), LIMIT).toBe('key 162 true');
  await misha.page.reload();
  await expect.poll(() => baba.orders().at(-1), LIMIT).toBe('key 162 false');
  expect(own.isClosed()).toBe(true);
});

it('opens by PIN to where nobody sits, and brings files both ways', async () => {
  misha.page.setDefaultTimeout(LIMIT.timeout);
  await button(baba.page, 'Показать PIN').click();
  const shown = baba.page.getByRole('region', { name: 'Это устройство' }).locator('b');
  const [number = '', pin = ''] = await shown.filter({ hasText: PIN }).allInnerTexts();
  await button(misha.page, 'Link').click();
  const dial = misha.page.getByRole('form', { name: 'Связь по номеру' });
  await dial.getByRole('textbox', { name: 'Номер' }).fill(number);
  await dial.getByRole('textbox', { name: 'PIN' }).fill(pin);
  const opened = misha.page.waitForEvent('popup');
  await dial.getByRole('button', { name: 'Открыть' }).click();
  await button(misha.page, 'Да, отправить PIN').click();
  const desk = await opened;
  desk.setDefaultTimeout(LIMIT.timeout);
  await desk.getByText('Можно двигать мышь по картинке.').waitFor();
  await expect.poll(() => color(desk), LIMIT).toBe('blue');

  const [photo, letter] = [randomBytes(2_000_000), randomBytes(9_000)];
  keepFiles(baba.page, join(baba.home, 'photo'));
  keepFiles(misha.page, join(misha.home, 'letter'));
  const send = (page: Page, name: string, buffer: Buffer) =>
    page.locator('input[type=file]').last().setInputFiles({ name, buffer, mimeType: '' });
  await send(desk, 'Фото.jpg', photo);
  await desk.getByText('Файл отправлен.').waitFor();
  await baba.page.getByText('Файл сохранён.').waitFor();
  await send(baba.page, 'Письмо.txt', letter);
  await desk.getByText('Файл сохранён.').waitFor();
  expect(readFileSync(join(baba.home, 'photo')).equals(photo)).toBe(true);
  expect(readFileSync(join(misha.home, 'letter')).equals(letter)).toBe(true);

  // Over whatever else is open there.
  const plaque = baba.page.context().pages().at(-1);
  await plaque?.getByRole('button', { name: 'Остановить' }).click();
  await expect.poll(() => desk.isClosed(), LIMIT).toBe(true);
});

it('can be helped from a phone, too', async () => {
  const contact = (user: string, name: string) => [
    { jid: `${user}@${server.domain}`, name, subscription: 'both' },
  ];
  await server.addAccount('kolya', 'secret');
  await server.addContacts('kolya', contact('baba', baba.name));
  await server.addContacts('baba', contact('kolya', 'Коля'));
  const phone = await openOnPhone({ flags: server.chromiumFlags });
  phone.setDefaultTimeout(LIMIT.timeout);
  await logInAsNew(phone, 'kolya', 'secret');
  await phone.evaluate(() => {
    dispatchEvent(new CustomEvent('orvanta-open-screen', { detail: 'link' }));
  });
  await button(phone, baba.name).tap();
  await button(phone, `${baba.name}. Ещё раз – открыть окно`).tap();
  await allowAll(baba);
  await phone.getByText('Можно двигать мышь по картинке.').waitFor();
  await phone.touchscreen.tap(...(await placeOf(phone, 0.5, 0.5)));
  await expect
    .poll(() => baba.orders().slice(-2), LIMIT)
    .toEqual(['click 960 540 1', 'click 960 540 2']);
  await phone.getByRole('textbox', { name: 'Сообщение в сеанс' }).fill('погода');
  await button(phone, 'Напечатать на компьютере').tap();
  await expect
    .poll(() => baba.orders().slice(-4), LIMIT)
    .toEqual(['key 162 true', 'key 86 true', 'key 86 false', 'key 162 false']);
  expect(await copied(baba)).toBe('погода');
  await button(phone, 'Завершить сеанс').tap();
  await baba.page.locator('.link-plaque').waitFor({ state: 'detached' });
});
