import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { conversationKey } from '../../chats/conversation';
import { type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import type { EncryptFailReason } from '../../omemo/encrypt-refusal';
import { omemoManager } from '../../omemo/manager';
import { setXmpp, type XmppClient } from '../../session/runtime';
import { initLocalHistory } from '../archive/history';
import { installHistoryHost } from '../archive/testing/history-host';
import { hasWaited } from '../receiving/stanza-readers';
import { correctMessage } from './message-actions';
import { textOutbox } from './outbox';
import { failQueuedTexts, retryChatMessage, sendChatMessage } from './send';

const ME = bareJid('anna@household.test');
const PEER = bareJid('boris@household.test');

const session = () => useSession.getState();
const messages = () => Object.values(session().messages).flat();

const sent: XmlElement[] = [];
let isTaken: Promise<boolean>;
const sealed = xml('encrypted', { xmlns: 'eu.siacs.conversations.axolotl' });

function encryptWith(parts: Partial<typeof omemoManager>): void {
  Object.assign(omemoManager, parts);
}

beforeEach(() => {
  localStorage.clear();
  session().reset();
  sent.length = 0;
  isTaken = Promise.resolve(true);
  const client = {
    send: async (element: XmlElement) => void sent.push(element),
    isTaken: () => isTaken,
  };
  setXmpp(client as unknown as XmppClient);
  session().setOnline(`${ME}/desk`);
  encryptWith({ canEncrypt: () => true, encryptMessage: async () => [sealed] });
});
afterEach(() => setXmpp(null));

it('sends an answer with everything that its reader needs, and nothing in the clear', async () => {
  const replyTo = { id: 'q1', body: 'Где?', from: `${PEER}/phone` };
  session().setActive(PEER);
  expect(await sendChatMessage(bareJid(`${PEER}/phone`), 'Дома', { replyTo })).toBe('sent');
  const [stanza] = sent;
  const { id } = stanza?.attrs ?? {};
  expect(stanza?.attrs).toEqual({ type: 'chat', to: PEER, id });
  const children = stanza?.getChildElements().map((child) => child.getName());
  expect(children).toEqual(['origin-id', 'encrypted', 'reply', 'active', 'request']);
  expect(stanza?.getChild('reply')?.attrs).toMatchObject({ id: 'q1', to: PEER });
  expect(String(stanza)).not.toContain('Дома');
  expect(messages()).toMatchObject([{ id, receipt: 'sent', encrypted: true, replyToBody: 'Где?' }]);
});

it('says of what was forwarded that its chat may be unread', async () => {
  await sendChatMessage(PEER, 'Переслано');
  session().setActive(PEER);
  await sendChatMessage(PEER, 'Ответ');
  expect(sent.map(hasWaited)).toEqual([true, false]);
});

it('keeps a text until there are keys, and gives it up with the account', async () => {
  encryptWith({ canEncrypt: () => false });
  expect(await sendChatMessage(PEER, 'Позже')).toBe('queued');
  expect(messages()).toMatchObject([{ receipt: 'sending' }]);
  failQueuedTexts();
  const sendError = 'Не отправилось до выхода из аккаунта';
  expect(messages()).toMatchObject([{ receipt: 'failed', sendError }]);
  expect(sent).toEqual([]);
});

it('goes on waiting for the first device of a person, and for nothing else', async () => {
  let reason: EncryptFailReason | null = null;
  encryptWith({
    async encryptMessage(peer) {
      reason = peer === PEER ? 'no_devices' : 'no_session';
      return null;
    },
    getLastEncryptReason: () => reason,
    getLastEncryptError: () => reason,
  });
  const queued = [PEER, PEER, 'clara@household.test', 'clara@household.test'].map((to, at) => {
    return { id: `m${at}`, to, body: 'Привет', ts: at, attempts: 5, nextAt: 0 };
  });
  session().reset();
  localStorage.setItem(`orvanta.textOutbox.${ME}`, JSON.stringify(queued));
  session().setOnline(`${ME}/desk`);
  const states = () => queued.map(({ id }) => session().findOwnMessage(id)?.receipt);
  await vi.waitFor(
    () => expect(states()).toEqual(['sending', 'sending', 'failed', 'failed']),
    5000,
  );
  expect(session().findOwnMessage('m0')?.sendError).toBe('no_devices');
});

it('does not call sent what a dead line has swallowed before the logout', async () => {
  isTaken = new Promise(() => {});
  await sendChatMessage(PEER, 'Первый');
  await sendChatMessage(PEER, 'Второй');
  session().updateReceipt(messages()[0]?.id ?? '', 'delivered');
  failQueuedTexts();
  expect(messages().map(({ receipt }) => receipt)).toEqual(['delivered', 'failed']);
});

it('sends a failed text again at its old place, with the words that it has now', async () => {
  encryptWith({ encryptMessage: async () => null, getLastEncryptError: () => 'нет ключей' });
  const replyTo = { id: 'q1', body: 'Где?', from: PEER };
  await expect(sendChatMessage(PEER, 'Дома', { queue: false, replyTo })).rejects.toThrow('ключей');
  const [failed] = messages();
  expect(failed).toMatchObject({ receipt: 'failed', sendError: 'нет ключей' });
  encryptWith({ encryptMessage: async () => [sealed] });
  await correctMessage(PEER, failed?.id ?? '', 'Уже дома');
  expect(sent).toEqual([]);
  await retryChatMessage(failed?.id ?? '', PEER);
  const body = 'Уже дома';
  expect(messages()).toMatchObject([{ id: failed?.id, ts: failed?.ts, body, receipt: 'sent' }]);
  expect(messages()[0]?.edited).toBeUndefined();
  expect(sent.map((stanza) => stanza.getChild('reply')?.attrs.id)).toEqual(['q1']);
});

it('splits a long text into messages that stay in order, and refuses what nobody could read', async () => {
  const long = 'слово '.repeat(25_000);
  expect(await sendChatMessage(PEER, long)).toBe('sent');
  expect(sent).toHaveLength(12);
  expect(
    messages()
      .map(({ body }) => body)
      .join(''),
  ).toBe(long);
  expect(messages().map(({ id }) => id)).toEqual(sent.map(({ attrs }) => attrs.id));
  await expect(sendChatMessage(PEER, 'a\u0001b')).rejects.toThrow('служебные символы');
  expect(messages()).toHaveLength(12);
});

it('has the new words of a text on the disk before anybody gets them', async () => {
  const host = installHistoryHost();
  initLocalHistory();
  encryptWith({ canEncrypt: () => false });
  await sendChatMessage(PEER, 'Буду в семь');
  const [message] = messages();
  const left: string[][] = [];
  encryptWith({
    canEncrypt: () => true,
    async encryptMessage(_, text) {
      const stored = host.chat(ME, conversationKey(ME, PEER)).map(({ body }) => body);
      left.push([text, ...stored]);
      return [sealed];
    },
  });
  const correcting = correctMessage(PEER, message?.id ?? '', 'Буду в восемь');
  textOutbox().hurry();
  await correcting;
  textOutbox().hurry();
  await vi.waitFor(() => expect(left).toEqual([['Буду в восемь', 'Буду в восемь']]));
});
