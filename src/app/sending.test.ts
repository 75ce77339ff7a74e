import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { NS, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import type { ChatMessage } from '../chats/types';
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

it('edits and deletes for everybody, however the line breaks', async () => {
  const { mama, papa } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  const papas = await openClientFrame();
  await papas.client.logIn(papa);
  await logIn({ ...mama, wsUrl: link.wsUrl });
  const bodies = () => messagesWith(papa).map(({ body }) => body);
  const papasBodies = () => papas.client.messagesWith(mama).map(({ body }) => body);
  const edited = (messages: readonly ChatMessage[]) =>
    messages.filter((message) => message.edited).map(({ body }) => body);
  const idOf = (text: string) => messagesWith(papa).find(({ body }) => body === text)?.id ?? '';
  const breakLine = async () => {
    await link.cut();
    await vi.waitFor(() => expect(useSession.getState().conn).not.toBe('online'), LIMIT);
  };

  await sendChatMessage(papa.jid, 'Ужин в семь');
  await vi.waitFor(() => expect(papasBodies()).toHaveLength(1), LIMIT);
  // Папа gets these, but nobody here hears of that.
  await link.freeze('server');
  for (const text of ['Приходи', 'Ой']) await sendChatMessage(papa.jid, text);
  await vi.waitFor(() => expect(papasBodies()).toEqual(['Ужин в семь', 'Приходи', 'Ой']), LIMIT);
  await correctMessage(papa.jid, idOf('Ужин в семь'), 'Ужин в восемь');
  await vi.waitFor(() => expect(papasBodies()[0]).toBe('Ужин в восемь'), LIMIT);
  await breakLine();
  await correctMessage(papa.jid, idOf('Приходи'), 'Приходите');
  await retractMessage(papa.jid, idOf('Ой'));
  await sendChatMessage(papa.jid, 'Жду');
  await correctMessage(papa.jid, idOf('Жду'), 'Ждём');
  expect(bodies()).toEqual(['Ужин в восемь', 'Приходите', 'Ой', 'Ждём']);
  await link.restore();
  const seen = ['Ужин в восемь', 'Приходите', 'Сообщение удалено', 'Ждём'];
  await vi.waitFor(() => expect(papasBodies()).toEqual(seen), LIMIT);
  await vi.waitFor(() => expect(bodies()).toEqual(['Ужин в восемь', 'Приходите', 'Ждём']), LIMIT);
  // Nobody has read the last one as it was.
  for (const messages of [messagesWith(papa), papas.client.messagesWith(mama)]) {
    expect(edited(messages)).toEqual(['Ужин в восемь', 'Приходите']);
  }

  // Nothing of all this leaves, and what was deleted never does.
  await link.freeze('client');
  await papas.client.sendChatMessage(mama.jid, 'Уже в магазине');
  await vi.waitFor(() => expect(bodies()).toHaveLength(4), LIMIT);
  for (const text of ['Купи хлеба', 'И молока']) await sendChatMessage(papa.jid, text);
  await correctMessage(papa.jid, idOf('Купи хлеба'), 'Купи сыра');
  await retractMessage(papa.jid, idOf('И молока'));
  await breakLine();
  await link.restore();
  const left = ['Уже в магазине', 'Купи сыра'];
  await vi.waitFor(() => expect(papasBodies().slice(4)).toEqual(left), LIMIT);
  await vi.waitFor(() => expect(bodies().slice(3)).toEqual(left), LIMIT);
  const isHeard = () => papas.client.messagesWith(mama)[4]?.receipt;
  await vi.waitFor(() => expect(isHeard()).toBe('delivered'), LIMIT);
  papas.remove();
});
