/*
 * Takes two people through one conversation in two running applications, checking on the other
 * side what each of them does: asking for contact, replying, reacting, editing and deleting. Then
 * one application is closed and started from the same home, where the draft, the edited text and
 * the reaction must still be found. logIn gives a running application together with the actions of
 * screens, and screens is used alone for the second start, which needs no login. The steps build
 * on each other, so their order matters.
 */
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

let server: Awaited<ReturnType<typeof startServer>>;
beforeEach(async () => {
  server = await startServer(['mama', 'papa']);
});
afterEach(endAll);

const SLOWLY = { timeout: LIMIT.timeout };

async function logIn(user: string) {
  const app = launch({ flags: server.chromiumFlags });
  const page = await app.page();
  await logInAsNew(page, user, 'secret');
  // Holds back the first step until the application has logged that its encryption is ready.
  await app.waitForLog('MARKER|OMEMO_READY');
  return { app, page, ...screens(page) };
}

/** What a person sees and does. */
function screens(page: Page) {
  const message = (text: string) => page.locator('.msg-text', { hasText: text });
  return {
    message,
    openChat: (name: string) => page.locator('.chat-row').filter({ hasText: name }).click(SLOWLY),
    /** Whoever has a chat open can write at once. */
    async write(text: string): Promise<void> {
      // Keys go to whatever has the focus, so typing waits until the text field has it. This also
      // checks that opening a chat or choosing a reply puts the cursor there without a click.
      await page.locator('.composer textarea:focus').waitFor(SLOWLY);
      await page.keyboard.type(text);
      await page.keyboard.press('Enter');
    },
    async choose(text: string, item: string): Promise<void> {
      await message(text).click({ button: 'right', ...SLOWLY });
      await page.getByRole('menuitem', { name: item, exact: true }).click(SLOWLY);
    },
  };
}

it('lets two people meet, talk, change their words and find them again', async () => {
  const [mama, papa] = await Promise.all([logIn('mama'), logIn('papa')]);

  await mama.page.getByRole('button', { name: 'Меню: новый разговор' }).click(SLOWLY);
  await mama.page.getByRole('menuitem', { name: 'Поиск контактов' }).click();
  await mama.page.keyboard.type('papa');
  await mama.page.keyboard.press('Enter');
  await papa.page.getByRole('button', { name: 'Принять' }).click(SLOWLY);
  await mama.openChat('papa');
  await papa.openChat('mama');

  await mama.write('Ужин в семь');
  await papa.message('Ужин в семь').waitFor(SLOWLY);
  await papa.choose('Ужин в семь', 'Ответить');
  await papa.write('Буду');
  await mama.page.locator('.msg-quote', { hasText: 'Ужин в семь' }).waitFor(SLOWLY);

  await mama.message('Буду').click();
  await mama.page.getByTitle('❤️').click();
  await papa.page.getByRole('button', { name: '❤️ 1' }).waitFor(SLOWLY);

  await mama.choose('Ужин в семь', 'Редактировать');
  await mama.page.keyboard.press('Control+a');
  await mama.page.keyboard.type('Ужин в');
  // Half the new text is typed in the small field and half after enlarging it. Only if the text
  // and cursor survive the change does the other side read the two as one sentence.
  await mama.page.getByTitle('На весь экран').click();
  await mama.page.keyboard.type(' восемь');
  await mama.page.keyboard.press('Control+Enter');
  await papa.message('Ужин в восемь').waitFor(SLOWLY);

  await papa.write('Не то написал');
  await mama.message('Не то написал').waitFor(SLOWLY);
  await papa.choose('Не то написал', 'Удалить у всех');
  await papa.page.getByRole('dialog').getByRole('button', { name: 'Удалить' }).click();
  await mama.message('Не то написал').waitFor({ state: 'detached', ...SLOWLY });

  // Typed but not sent: it must return as a draft after the restart and be missing from the final
  // list of messages.
  await mama.page.keyboard.type('Купи');
  expect(await mama.app.quit()).toBe(0);
  const again = launch({ home: mama.app.home, flags: server.chromiumFlags });
  const page = await again.page();
  const { message, openChat } = screens(page);
  await openChat('papa');
  await expect.poll(() => page.getByLabel('Сообщение', { exact: true }).inputValue()).toBe('Купи');
  await page.getByRole('searchbox').fill('восемь');
  await page.locator('.message-hits button').click(SLOWLY);
  await message('Ужин в восемь').waitFor(SLOWLY);
  await page.getByRole('button', { name: '❤️ 1' }).waitFor(SLOWLY);
  // The exact list proves several things at once: the edit replaced the old text instead of adding
  // a message, the deleted message stayed away, and the draft was never sent.
  expect(await page.locator('.msg-text').allInnerTexts()).toEqual(['Ужин в восемь', 'Буду']);
});
