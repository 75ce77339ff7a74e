import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact } from '../../chats/contact-list';
import { conversationKey } from '../../chats/conversation';
import { xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatMessage, MessageMap } from '../../chats/types';
import { bytesToBase64 } from '../../common/bytes';
import { bareJid } from '../../common/jid';
import { useSettings } from '../../platform/settings';
import { startFileServer } from '../../platform/testing/servers';
import { connectXmpp, disconnectXmpp } from '../../session/connection';
import { sessionPlan } from '../../session/plan';
import { announcePresence } from '../../session/presence';
import { householdAccounts } from '../../session/testing';
import { archiveText } from './archive-text';
import {
  cancelHistoryReceive,
  handleTransferStanza,
  type ReceivedHistory,
  startHistoryReceive,
} from './receive-history';
import { sealArchive } from './sealed-archive';
import { prepareHistorySend, type SentHistory, sendHistoryTransfer } from './send-history';
import { encodeTransferCode, parseTransferCode } from './transfer-code';
import {
  deriveTransferKey,
  exportPublicKeyB64url,
  importPublicKeyB64url,
  newEcdhKeyPair,
} from './transfer-key';

const ME = bareJid('anna@household.test');
const PAPA = bareJid('papa@household.test');
const TRANSFER_NS = 'urn:orvanta:history-transfer:0';

const session = () => useSession.getState();

beforeEach(() => {
  session().reset();
  useChatPrefs.setState({ byJid: {}, account: null, parked: {} });
});
afterEach(async () => {
  vi.useRealTimers();
  await disconnectXmpp();
});

function message(me: string, peer: string, id: string, fields: Partial<ChatMessage> = {}) {
  const ends = fields.mine ? { from: me, to: peer } : { from: peer, to: me };
  return { id, ...ends, body: `text ${id}`, ts: Number(id), mine: false, ...fields };
}

/** Opens a session whose end is a promise. */
async function receive(onStatus: (text: string) => void = () => {}) {
  let end: { onDone(received: ReceivedHistory): void; onError(text: string): void };
  const done = new Promise<ReceivedHistory | string>((resolve) => {
    end = { onDone: resolve, onError: resolve };
  });
  const opened = await startHistoryReceive({
    onStatus,
    onDone: (received) => end.onDone(received),
    onError: (text) => end.onError(text),
  });
  return { ...opened, done };
}

/** To a device that the other one has never seen, so it can't be marked as verified. */
async function send(code: string): Promise<SentHistory | string> {
  const prepared = { ...(await prepareHistorySend(code)), deviceId: 7 };
  return new Promise((resolve) => {
    const callbacks = { onStatus: () => {}, onDone: resolve, onError: resolve };
    void sendHistoryTransfer(prepared, { markVerified: true }, callbacks);
  });
}

it('finds a code in a text and takes nothing else for one', () => {
  const code = { id: '0123456789abcdef', k: 'B-_k', fp: 'AB' };
  const text = encodeTransferCode(code);
  const middle = text.length - 20;
  for (const pasted of [
    text,
    `Код: ${text.slice(0, middle)}\n  ${text.slice(middle)}\nна новом`,
    `${text} thank you`,
  ]) {
    expect(parseTransferCode(pasted)).toEqual(code);
  }
  for (const id of ['0123456789abcde', 'g'.repeat(16), 'a'.repeat(65)]) {
    expect(parseTransferCode(encodeTransferCode({ ...code, id }))).toBeNull();
  }
  for (const other of ['', text.slice(5), text.slice(0, 40), 'ruredazidar-transfer:v1:']) {
    expect(parseTransferCode(other)).toBeNull();
  }
});

it('brings the whole history over the server to the device that showed the code', async () => {
  sessionPlan.message = [handleTransferStanza];
  sessionPlan.online = [announcePresence];
  const { mama, papa } = await householdAccounts();
  useSettings.setState({ xmppWsUrl: mama.wsUrl });
  await connectXmpp(mama);
  const me = mama.jid;
  const chat = conversationKey(me, papa.jid);
  const notes = conversationKey(me, me);
  const about = { encrypted: true, authenticatedSender: papa.jid };
  const list: ChatMessage[] = [
    message(me, papa.jid, '1', about),
    message(me, papa.jid, '2', { ...about, edited: true, reactions: { '👍': [me] } }),
    message(me, papa.jid, '3', { mine: true, retracted: true, body: '' }),
    message(me, papa.jid, '4', { mine: true, receipt: 'sending' }),
  ];
  const unsentFile = message(me, papa.jid, '5', { mine: true, body: '', mediaKind: 'image' });
  session().setContacts([{ jid: papa.jid, name: 'Папа' }]);
  useSession.setState({
    messages: { [chat]: [...list, unsentFile], [notes]: [message(me, me, '6')] },
  });

  // Both devices are this page: the new one begins with what it could fetch and not open.
  const locked = message(me, papa.jid, '1', { body: '🔒', omemoError: true, encrypted: true });
  const older = message(me, papa.jid, '2', about);
  const { payload, done } = await receive((status) => {
    if (status !== 'Скачиваю архив…') return;
    useSession.setState({ messages: { [chat]: [locked, older] }, contacts: [] });
  });
  const trustRefusal = 'Сначала загрузите отпечаток устройства.';
  expect(await send(payload)).toMatchObject({ messages: 5, trustRefusal });
  expect(await done).toEqual({ chats: 2, messages: 5, place: 'tab' });
  const [first, second, third, fourth] = list;
  expect(session().messages[chat]).toEqual([first, second, third, { ...fourth, receipt: 'sent' }]);
  expect(session().messages[notes]).toHaveLength(1);
  expect(findContact(session().contacts, papa.jid)?.name).toBe('Папа');

  session().clearChat(papa.jid);
  session().clearChat(me);
  expect(await send((await receive()).payload)).toBe('История пуста – переносить нечего');
});

/** An archive as the old device makes it, on a web server, and the notice of it. */
async function offer(payload: string, messages: MessageMap, text?: string) {
  const code = parseTransferCode(payload);
  if (!code) throw new Error('no code');
  const { privateKey, publicKey } = await newEcdhKeyPair();
  const key = await deriveTransferKey(privateKey, await importPublicKeyB64url(code.k), code.id);
  const { file, sha } = await sealArchive(key, text ? [text] : archiveText(ME, messages));
  const base64 = bytesToBase64(new Uint8Array(await file.arrayBuffer()));
  const { url } = await startFileServer({ '/archive': { base64 } });
  const spub = await exportPublicKeyB64url(publicKey);
  return { id: code.id, url: `${url}/archive`, spub, sha };
}

const tell = (notice: Record<string, string>, from = `${ME}/old`) =>
  handleTransferStanza(
    xml(
      'message',
      { from, to: ME, type: 'headline' },
      xml('transfer', { xmlns: TRANSFER_NS, ...notice }),
    ),
  );

it('changes nothing for a damaged, foreign or forged archive', async () => {
  session().setOnline(`${ME}/new`);
  const chats = { [conversationKey(ME, PAPA)]: [message(ME, PAPA, '1')] };
  const strange = { [`x${ME}|${PAPA}`]: [message(ME, PAPA, '2')] };
  const { publicKey } = await newEcdhKeyPair();
  const otherKey = await exportPublicKeyB64url(publicKey);
  const cases: [string, Record<string, string>, string?][] = [
    ['В сообщении переноса не хватает полей.', { sha: '' }],
    ['Хеш архива не сошёлся – файл повреждён или подменён', { sha: '0'.repeat(64) }],
    ['Архив не открылся', { spub: otherKey }],
    ['Не удалось скачать', { url: 'http://192.168.1.1/archive' }],
    ['Неизвестный формат архива', {}, '{"v":2,"chats":{}}'],
    ['Неизвестный формат архива', {}, '{"v":1,"chats":{"a|b":{"messages":['],
    ['Неизвестный формат архива', {}, '['.repeat(1e6)],
  ];
  for (const [reason, lies, text] of cases) {
    const { payload, done } = await receive();
    const notice = await offer(payload, chats, text);
    // Neither a stranger nor a stranger's message in a carbon counts.
    expect(tell(notice, `${PAPA}/old`)).toBe(true);
    expect(tell({ ...notice, ...lies })).toBe(true);
    expect(await done).toContain(reason);
  }
  expect(session().messages).toEqual({});

  const { payload, done } = await receive();
  tell(await offer(payload, { ...chats, ...strange }));
  expect(await done).toMatchObject({ chats: 1, messages: 1 });
  expect(session().messages).toEqual(chats);
});

it('waits ten minutes for the notice, and as long as it takes for the archive', async () => {
  session().setOnline(`${ME}/new`);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const late = await receive();
  vi.advanceTimersByTime(600_000);
  expect(await late.done).toContain('Время ожидания вышло');

  const { payload, done } = await receive((status) => {
    if (status === 'Скачиваю архив…') vi.advanceTimersByTime(600_000);
  });
  tell(await offer(payload, { [conversationKey(ME, PAPA)]: [message(ME, PAPA, '1')] }));
  expect(await done).toMatchObject({ messages: 1 });

  const left = await receive();
  cancelHistoryReceive(left.id);
  tell(await offer(left.payload, {}));
  vi.advanceTimersByTime(600_000);
  expect(await Promise.race([left.done, 'nothing'])).toBe('nothing');
});
