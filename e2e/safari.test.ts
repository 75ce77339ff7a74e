import { afterEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, openChat, startServer } from './app';
import { closeSafaris, ENTER, hasSafari, openInSafari } from './safari';

afterEach(async () => {
  await closeSafaris();
  await endAll();
});

const FIELD = '//textarea[@aria-label="Сообщение"]';
const shown = (text: string) => `//*[contains(@class, "msg-text")][contains(., "${text}")]`;
const row = (name: string) => `//*[contains(@class, "chat-row")][contains(., "${name}")]`;

it('lets an iPhone’s browser talk with the desktop, and know its keys and chats after a reload', async ({
  skip,
}) => {
  skip(!hasSafari, 'This machine has no package webkit2gtk-driver.');
  const server = await startServer(['mama', 'papa']);
  await server.addContacts('mama', [{ jid: 'papa@household.test', name: 'Папа' }]);
  await server.addContacts('papa', [{ jid: 'mama@household.test', name: 'Мама' }]);
  const papa = await launch({ flags: server.chromiumFlags }).page();
  papa.setDefaultTimeout(LIMIT.timeout);
  const mama = await openInSafari(server);
  await logInAsNew(papa, 'papa', 'secret');
  await mama.write('//input[@id="user"]', 'mama');
  await mama.write('//input[@id="password"]', `secret${ENTER}`);
  await mama.press('//button[contains(., "Это новый аппарат")]');
  await mama.press(row('Папа'));
  await openChat(papa, 'Мама');

  await mama.write(FIELD, `Ужин в семь${ENTER}`);
  await papa.locator('.msg-text', { hasText: 'Ужин в семь' }).waitFor();
  await papa.locator('.composer textarea').fill('Буду');
  await papa.keyboard.press('Enter');
  await mama.press(shown('Буду'));
  expect(await mama.run(selectionInMenus)).toBe('none');

  await mama.reload();
  await mama.write('//input[@id="password"]', `secret${ENTER}`);
  await mama.press(row('Папа'));
  await mama.press(shown('Буду'));
  await mama.write(FIELD, `Доброе утро${ENTER}`);
  await papa.locator('.msg-text', { hasText: 'Доброе утро' }).waitFor();
});

/** Safari knows this property only by a name of its own. */
function selectionInMenus(): string {
  const menu = document.createElement('div');
  menu.className = 'context-menu';
  document.body.append(menu);
  const selection = getComputedStyle(menu).getPropertyValue('-webkit-user-select');
  menu.remove();
  return selection;
}
