/*
 * Plays one script by touch on two phones joined by a test server, once in browsers and once in
 * Android applications, then a shorter one where a browser may not store anything. The helpers on
 * top find buttons, chat rows and messages by their visible text, and the phone helpers add long
 * presses, Back and the keyboard. The long test is a single chain in which a step starts from the
 * screen left by the one before, so moving a step means checking what is open at that moment. What
 * one person does is mostly checked by waiting for its effect on the other's phone.
 */
import type { Locator, Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { createPhoneDisk } from '../src/bridge/testing/phone-files';
import { doAsAsked, endAll, LIMIT, startServer } from './app';
import { nativePlugins, refusing } from './phone';
import { awkwardParts, closePhones, goBack, hold, openOnPhone, setKeyboard } from './phones';

// The phones are closed and awaited before endAll runs, so no page is still at work during the
// rest of the clean-up.
afterEach(async () => {
  await closePhones();
  await endAll();
});

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });
const row = (page: Page, name: string) => page.locator('.chat-row').filter({ hasText: name });
/**
 * Matches on the text element but gives the whole bubble around it. The text may be only a part of
 * the message, so texts used in one chat must not contain each other.
 */
const message = (page: Page, text: string) =>
  page.locator('.msg').filter({ has: page.locator('.msg-text', { hasText: text }) });

/**
 * Chooses the new-device answer, so it suits only an account that is asked about its device at
 * login. It returns once the boot cover has left the page, because the cover could take the next
 * tap.
 */
async function logIn(page: Page, user: string): Promise<void> {
  await page.getByLabel('Логин').fill(user);
  await page.getByLabel('Пароль').fill('secret');
  await button(page, 'Войти').first().tap();
  await button(page, 'Это новый аппарат').tap();
  await page.locator('.boot-cover').waitFor({ state: 'detached' });
}

async function write(page: Page, text: string): Promise<void> {
  await page.locator('.composer textarea').tap();
  await page.keyboard.type(text);
  await button(page, 'Отправить').tap();
}

/** One press of Back closes this, and nothing below it. */
async function goBackFrom(top: Locator, below: Locator): Promise<void> {
  // Without this wait Back could be pressed before the layer has opened, and would then close the
  // one below.
  await top.waitFor();
  await goBack(top.page());
  await top.waitFor({ state: 'hidden' });
  expect(await below.isVisible()).toBe(true);
}

/** The second Android phone refuses everything, and has no store for keys. */
const PHONES = {
  // Two empty options carry no plugins, which makes openOnPhone take the browser.
  browser: () => [{}, {}],
  'Android application': () => {
    const plugins = { ...nativePlugins(), Filesystem: createPhoneDisk().plugin };
    const { OmemoStore, ...others } = plugins;
    // KeepAlive comes after the spread, so this empty object replaces the refusing one.
    return [{ plugins }, { plugins: { ...refusing(others), KeepAlive: {} } }];
  },
};

it.each(Object.entries(PHONES))(
  'leads two people by touch from the first login to the logout in the %s',
  {
    timeout: 300_000,
  },
  async (_, phones) => {
    const server = await startServer(['mama', 'papa']);
    const flags = server.chromiumFlags;
    const opening = phones().map((phone) => openOnPhone({ flags, ...phone }));
    const [mama, papa] = (await Promise.all(opening)) as [Page, Page];
    await Promise.all([logIn(mama, 'mama'), logIn(papa, 'papa')]);
    await expect.poll(() => awkwardParts(mama), LIMIT).toEqual([]);

    await button(mama, '+ контакт').tap();
    await setKeyboard(mama, true);
    await mama.locator('.bottom-bar').waitFor({ state: 'hidden' });
    // Typed without tapping a field first, so the dialog has to put the focus into its own.
    await mama.keyboard.type('papa');
    await mama.keyboard.press('Enter');
    await button(papa, 'Принять').tap();
    await write(mama, 'Ужин в семь');
    await row(papa, 'mama').tap();
    await message(papa, 'Ужин в семь').waitFor();

    // Listening starts before the tap, since a chooser that opened earlier would be missed.
    const choosing = papa.waitForEvent('filechooser');
    await button(papa, 'Прикрепить файл').tap();
    await (await choosing).setFiles(new URL('fixtures/photo.png', import.meta.url).pathname);
    await button(papa, 'Отправить').tap();
    const photo = mama.locator('.msg-image');
    await photo.waitFor();
    // The keyboard is still open, and what has come last stands above the field.
    await expect.poll(async () => isAbove(photo, mama.locator('.composer')), LIMIT).toBe(true);
    await setKeyboard(mama, false);

    await hold(message(mama, 'Ужин в семь'));
    await button(mama, '👍').tap();
    await papa.locator('.msg-reactions').getByText('👍').waitFor();
    await hold(message(papa, 'Ужин в семь'));
    await papa.getByRole('menuitem', { name: 'Ответить' }).tap();
    await write(papa, 'Буду');
    await message(mama, 'Буду').waitFor();
    // Held until the clock shows a second, not for the usual 700 ms, so that there is something
    // recorded when the finger lifts.
    await hold(
      button(papa, 'Записать голосовое'),
      papa.locator('.voice-clock', { hasText: '0:01' }),
    );
    await mama.locator('.msg-voice').waitFor();
    await expect.poll(() => awkwardParts(mama), LIMIT).toEqual([]);

    const composer = mama.locator('.composer');
    await photo.tap();
    await goBackFrom(mama.locator('.lightbox'), composer);
    await button(mama, 'Смайлы и стикеры').tap();
    await goBackFrom(mama.locator('.sticker-picker'), composer);
    await button(mama, 'Ещё').tap();
    await mama.getByRole('menuitem', { name: 'Переименовать' }).tap();
    await goBackFrom(mama.getByRole('dialog', { name: 'Имя контакта' }), composer);
    await button(mama, 'Записать голосовое').tap();
    await hold(button(mama, 'Записать каку'));
    await goBackFrom(mama.locator('.note-recorder'), composer);
    await button(mama, 'Позвонить').tap();
    await goBackFrom(mama.locator('.call-card'), composer);
    // Back has only put the call card away and the call goes on, so it is hung up before the chat
    // is left.
    await button(mama, 'Положить трубку').last().tap();
    await goBackFrom(composer, row(mama, 'papa'));
    await hold(row(mama, 'papa'));
    await goBackFrom(mama.getByRole('menu'), row(mama, 'papa'));
    // Nothing is open above the chat list any more, and one more Back must leave it standing.
    await goBack(mama);
    expect(await row(mama, 'papa').isVisible()).toBe(true);

    await button(mama, /^Меню: новый разговор/).tap();
    await mama.getByRole('menuitem', { name: 'Создать канал или чат' }).tap();
    await mama.keyboard.type('Семья');
    await mama.keyboard.press('Enter');
    await button(mama, 'Пригласить').tap();
    // Looked for inside the dialog, as his name also stands in the chat list.
    await mama.getByRole('dialog').getByRole('button', { name: 'papa' }).tap();
    // His phone may have entered before anybody could read that he was called.
    await mama.getByText(/позвать снова|Больше некого пригласить/).waitFor();
    await goBack(mama);
    await doAsAsked(mama);
    await write(mama, 'Теперь все вместе');
    await goBack(papa);
    await row(papa, 'Семья').tap();
    await doAsAsked(papa);
    await message(papa, 'Теперь все вместе').waitFor();

    await goBack(mama);
    await button(mama, /^Паспорт/).tap();
    await button(mama, 'Выйти').tap();
    await mama.getByRole('dialog').getByRole('button', { name: 'Выйти' }).tap();
    await mama.getByLabel('Пароль').waitFor();
  },
);

it('serves who lets the browser store nothing, and says what will be lost', async () => {
  const server = await startServer(['mama', 'papa']);
  // The contacts are set on the server beforehand, so both chats are listed right after login.
  await server.addContacts('mama', [{ jid: 'papa@household.test', name: 'Папа' }]);
  await server.addContacts('papa', [{ jid: 'mama@household.test', name: 'Мама' }]);
  const flags = server.chromiumFlags;
  const mama = await openOnPhone({ flags, refusesStorage: true });
  await mama.getByText('пропадут, когда вы закроете страницу').waitFor();
  const papa = await openOnPhone({ flags });
  await Promise.all([logIn(mama, 'mama'), logIn(papa, 'papa')]);
  await row(mama, 'Папа').tap();
  await write(mama, 'Пишу с чужого телефона');
  await row(papa, 'Мама').tap();
  await message(papa, 'Пишу с чужого телефона').waitFor();
});

/**
 * A part that isn't shown has no box and counts as not above, so a poll simply tries again.
 * Touching is allowed: a photo from 100 with height 200 passes over a field at 300, but not over
 * one at 299.
 */
async function isAbove(upper: Locator, lower: Locator): Promise<boolean> {
  const [above, below] = await Promise.all([upper.boundingBox(), lower.boundingBox()]);
  return above !== null && below !== null && above.y + above.height <= below.y;
}
