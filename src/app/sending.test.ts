import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { NS, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { correctMessage, retractMessage } from '../messaging/sending/message-actions';
import { approve, startDevice } from '../omemo/testing/devices';
import { deviceTrust } from '../omemo/trust';
import { householdAccounts, sharedServer } from '../session/testing';
import { leave, logIn, messagesWith, sendChatMessage, startClient } from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 15_000 };

beforeEach(startClient);
afterEach(leave);

it('sends a text again that a dying line has swallowed, also when a later one was read', async () => {
  const { mama, papa } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  await logIn({ ...mama, wsUrl: link.wsUrl });
  const phone = await startDevice(mama, 'phone');
  await approve(phone, { trust: deviceTrust });
  const papas = await startDevice(papa, 'papas');
  /** Папа has read up to the next message that comes. */
  const markNext = async () => {
    const { id } = (await papas.receive()).attrs;
    const displayed = xml('displayed', { xmlns: NS.CHAT_MARKERS, id });
    await papas.client.send(xml('message', { type: 'chat', to: mama.jid }, displayed));
  };
  await sendChatMessage(papa.jid, 'Привет');
  await markNext();
  await link.freeze('client');
  await sendChatMessage(papa.jid, 'Первый');
  await phone.write(papa.jid, 'Второй');
  await markNext();
  const receipts = () => messagesWith(papa).map(({ body, receipt }) => `${body} ${receipt}`);
  const expected = ['Привет displayed', 'Первый sent', 'Второй displayed'];
  await vi.waitFor(() => expect(receipts()).toEqual(expected), LIMIT);

  await link.cut();
  await link.restore();
  expect(await papas.read()).toBe('Первый');
  await Promise.all([papas.stop(), phone.stop()]);
});

it('keeps texts for somebody who has never logged in, until that happens', async () => {
  const { mama, papa } = await householdAccounts();
  await logIn(mama);
  const texts = ['Привет', 'Это мама'];
  for (const text of texts) await sendChatMessage(papa.jid, text);
  expect(messagesWith(papa).map(({ receipt }) => receipt)).toEqual(['sending', 'sending']);
  const papas = await openClientFrame();
  await papas.client.logIn(papa);
  const bodies = () => papas.client.messagesWith(mama).map(({ body }) => body);
  await vi.waitFor(() => expect(bodies()).toEqual(texts), LIMIT);
  papas.remove();
});

it('edits and deletes for everybody, or says why not and leaves all as it was', async () => {
  const { mama, papa } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  const papas = await openClientFrame();
  await papas.client.logIn(papa);
  await logIn({ ...mama, wsUrl: link.wsUrl });
  const bodies = () => messagesWith(papa).map(({ body }) => body);
  const papasBodies = () => papas.client.messagesWith(mama).map(({ body }) => body);
  const idOf = (text: string) => messagesWith(papa).find(({ body }) => body === text)?.id ?? '';
  const restore = async () => {
    await link.restore();
    await vi.waitFor(() => expect(useSession.getState().conn).toBe('online'), LIMIT);
  };

  await sendChatMessage(papa.jid, 'Ужин в семь');
  await vi.waitFor(() => expect(papasBodies()).toHaveLength(1), LIMIT);
  // Папа gets these, but nobody here hears of that.
  await link.freeze('server');
  for (const text of ['Приходи', 'Ой']) await sendChatMessage(papa.jid, text);
  await vi.waitFor(() => expect(papasBodies()).toEqual(['Ужин в семь', 'Приходи', 'Ой']), LIMIT);
  await link.cut();
  await vi.waitFor(() => expect(useSession.getState().conn).not.toBe('online'), LIMIT);
  await expect(correctMessage(papa.jid, idOf('Приходи'), 'Приходите')).rejects.toThrow('связи');
  await expect(retractMessage(papa.jid, idOf('Ой'))).rejects.toThrow('связи');
  expect(bodies()).toEqual(['Ужин в семь', 'Приходи', 'Ой']);
  await restore();
  await correctMessage(papa.jid, idOf('Приходи'), 'Приходите');
  await retractMessage(papa.jid, idOf('Ой'));
  expect(bodies()).toEqual(['Ужин в семь', 'Приходите']);
  const seen = ['Ужин в семь', 'Приходите', 'Сообщение удалено'];
  await vi.waitFor(() => expect(papasBodies()).toEqual(seen), LIMIT);

  // Nothing of all this leaves, and only the texts and the receipt may be sent again.
  await link.freeze('client');
  await papas.client.sendChatMessage(mama.jid, 'Уже в магазине');
  await vi.waitFor(() => expect(bodies()).toHaveLength(3), LIMIT);
  for (const text of ['Купи хлеба', 'И молока']) await sendChatMessage(papa.jid, text);
  const failures = Promise.allSettled([
    correctMessage(papa.jid, idOf('Купи хлеба'), 'Купи сыра'),
    retractMessage(papa.jid, idOf('И молока')),
  ]);
  await link.cut();
  expect((await failures).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  await restore();
  const left = ['Уже в магазине', 'Купи хлеба', 'И молока'];
  await vi.waitFor(() => expect(papasBodies().slice(3)).toEqual(left), LIMIT);
  expect(bodies().slice(2)).toEqual(left);
  const isHeard = () => papas.client.messagesWith(mama)[3]?.receipt;
  await vi.waitFor(() => expect(isHeard()).toBe('delivered'), LIMIT);
  papas.remove();
});
