import { expect, it, onTestFinished, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { useSession } from '../chats/store';
import { householdAccounts, sharedServer } from '../session/testing';
import { leave, logIn } from './testing/client';
import { drawApp } from './testing/screen';

const button = (name: string) => page.getByRole('button', { name });

async function addPerson(address: string): Promise<void> {
  await button('Меню: новый разговор').click();
  await page.getByRole('menuitem', { name: 'Поиск контактов' }).click();
  await userEvent.keyboard(`${address}{Enter}`);
}

async function makeGroup(name: string): Promise<void> {
  await button('Меню: новый разговор').click();
  await page.getByRole('menuitem', { name: 'Создать канал или чат' }).click();
  await userEvent.fill(page.getByPlaceholder('Название группы'), name);
  await button('Создать').click();
}

async function chooseFor(text: string, item: string): Promise<void> {
  await page.getByRole('log').getByText(text).click({ button: 'right' });
  await page.getByRole('menuitem', { name: item, exact: true }).click();
}

async function deleteForAll(text: string): Promise<void> {
  await chooseFor(text, 'Удалить у всех');
  await page.getByRole('dialog').getByRole('button', { name: 'Удалить' }).click();
}

/** What the application says to it, in which nobody has to understand a server or a browser. */
async function answerTo(action: Promise<void>): Promise<void> {
  await action;
  const toast = await vi.waitUntil(() => document.querySelector('.toast-text'), 20_000);
  expect(toast?.textContent).toMatch(/^(🔒 )?[А-Я][^a-z]+$/i);
  document.getElementById('toast-root')?.replaceChildren();
  await userEvent.keyboard('{Escape}');
}

it('says in plain Russian why the server or a broken line lets nothing come of it', async () => {
  const root = await drawApp();
  onTestFinished(async () => {
    await leave();
    root.unmount();
  });
  const { stranger, papa } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  await logIn({ ...stranger, wsUrl: link.wsUrl });
  const { setContacts, addMessage, setActive } = useSession.getState();
  setContacts([{ jid: papa.jid, name: 'Папа' }]);
  const between = { from: papa.jid, to: stranger.jid, ts: Date.now() };
  addMessage({ ...between, id: '1', body: 'Ужин в семь', mine: false });
  addMessage({ ...between, id: '2', from: stranger.jid, to: papa.jid, body: 'Буду', mine: true });
  setActive(papa.jid);

  await answerTo(addPerson('а@@б'));
  await answerTo(addPerson(stranger.user));
  await link.cut();
  await vi.waitFor(() => expect(useSession.getState().conn).toBe('reconnecting'), 20_000);
  await answerTo(addPerson('anna'));
  await answerTo(makeGroup('Семья'));
  await answerTo(deleteForAll('Буду'));
  // Nothing fails here: it is seen at once, and goes when the line is back.
  await chooseFor('Ужин в семь', 'Реакция 👍');
  await expect.element(page.getByRole('log').getByText('👍')).toBeVisible();
});
