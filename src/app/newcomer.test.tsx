/*
 * Plays somebody on a new device who looks for others and is looked for. Each test draws the app
 * afresh, logs in through the form and then works with the page as a person would, while the
 * session store tells which chat is open. The second test brings in a bare peer for the other
 * side. Afterwards the tree, the connection, the store and the markup are cleared, because the
 * tests share one page.
 */
import type { Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { useSettings } from '../platform/settings';
import { disconnectXmpp } from '../session/connection';
import { connectPeer, householdAccounts, type TestAccount } from '../session/testing';
import { drawApp } from './testing/screen';

let root: Root;

beforeEach(async () => {
  root = await drawApp();
});

afterEach(async () => {
  // The tree goes first, so nothing is drawn any more while the connection closes and the store is
  // emptied.
  root.unmount();
  await disconnectXmpp();
  useSession.getState().reset();
  document.body.replaceChildren();
});

it('finds the others by name or address and stands in the chat', async () => {
  const { stranger, papa, mama } = await householdAccounts();
  await logIn(stranger);
  await page.getByRole('button', { name: '+ контакт' }).click();
  // The keys go to whatever has the focus, so the field must take it by itself. A bare user name
  // has to become the full address.
  await userEvent.keyboard(`${papa.user}{Enter}`);
  await expect.poll(() => useSession.getState().activeJid).toBe(papa.jid);
  // Whoever has mistyped a name would wait for ever.
  const hint = `Запрос отправлен на ${papa.jid}. Проверьте адрес, если ответа нет.`;
  await expect.element(page.getByText(hint)).toBeVisible();
  await page.getByRole('button', { name: 'Меню: новый разговор' }).click();
  await page.getByRole('menuitem', { name: 'Поиск контактов' }).click();
  // Blanks around the at sign must not get in the way of finding the address.
  await userEvent.keyboard(`${mama.user} @ ${mama.domain}{Enter}`);
  await expect.poll(() => useSession.getState().activeJid).toBe(mama.jid);
});

it('lets a person in who asks, and puts them on the list', async () => {
  const { stranger, papa } = await householdAccounts();
  await logIn(stranger);
  const peer = await connectPeer(papa);
  await peer.send(xml('presence', { to: stranger.jid, type: 'subscribe' }));
  await page.getByRole('button', { name: 'Принять' }).click();
  await expect.element(page.getByRole('button', { name: 'Принять' })).not.toBeInTheDocument();
  await expect.element(page.getByRole('button', { name: papa.user })).toBeVisible();
  await peer.stop();
});

async function logIn({ user, password, domain, wsUrl }: TestAccount): Promise<void> {
  // The form asks for name and password alone, so the server has to be in the settings before it
  // is sent.
  useSettings.setState({ xmppWsUrl: wsUrl, xmppDomain: domain });
  await page.getByLabelText('Логин').fill(user);
  await page.getByLabelText('Пароль').fill(password);
  // Without exact, the name would also match buttons that merely contain this word.
  await page.getByRole('button', { name: 'Войти', exact: true }).click();
  await page.getByRole('button', { name: 'Это новый аппарат' }).click();
}
