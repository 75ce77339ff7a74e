/*
 * Tests the history transfer from the code to the merged messages, with this one page playing both
 * the sending and the receiving device. Where a server is needed, the page logs in and a second
 * device of the account signs the code, because sending accepts no other signer. The tests without
 * a line seal archives themselves, put them on a test web server and hand the notice straight to
 * the stanza handler. The session store and the OMEMO manager are shared by all tests, so the
 * hooks reset them.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact } from '../../chats/contact-list';
import { conversationKey } from '../../chats/conversation';
import { xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatMessage, MessageMap } from '../../chats/types';
import { bytesToBase64 } from '../../common/bytes';
import { bareJid } from '../../common/jid';
import { resolveBackupGate, useBackupGate } from '../../omemo/backup-gate';
import { omemoManager } from '../../omemo/manager';
import { approve, startDevice, type TestDevice } from '../../omemo/testing/devices';
import { deviceTrust } from '../../omemo/trust';
import { errorText } from '../../platform/failure';
import { useSettings } from '../../platform/settings';
import { startSecureFileServer } from '../../platform/testing/servers';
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
import { encodeTransferCode, parseTransferCode, signedPart } from './transfer-code';
import {
  deriveTransferKey,
  exportPublicKeyB64url,
  importPublicKeyB64url,
  newEcdhKeyPair,
} from './transfer-key';

const ME = bareJid('anna@household.test');
const PAPA = bareJid('papa@household.test');
const TRANSFER_NS = 'urn:orvanta:history-transfer:0';

const LIMIT = { timeout: 30_000 };

const devices: TestDevice[] = [];
const session = () => useSession.getState();

beforeEach(() => {
  session().reset();
  useChatPrefs.setState({ byJid: {}, account: null, parked: {} });
});
afterEach(async () => {
  // Comes first, as the steps below may wait for timeouts that a fake clock would never fire.
  vi.useRealTimers();
  // `splice(0)` also empties the list, so the next test doesn't stop the same devices again.
  await Promise.all(devices.splice(0).map((device) => device.stop()));
  await omemoManager.forgetLogin();
  await disconnectXmpp();
});

/** This page signs codes, also without a line. */
async function loadKeys(account: string): Promise<void> {
  await vi.waitFor(() => {
    if (useBackupGate.getState().gate?.account === account) resolveBackupGate('new');
    omemoManager.init(account).catch(() => {});
    expect(omemoManager.getDeviceId()).not.toBeNull();
  }, LIMIT);
}

/** Logs in here as a device that has a past, beside a new one of the same account. */
async function startTwoDevices() {
  // Set before connecting, so that the session handles transfer stanzas from its first message on.
  sessionPlan.message = [handleTransferStanza];
  sessionPlan.online = [announcePresence];
  const { mama, papa, stranger } = await householdAccounts();
  // Trust given to devices in an earlier test must not count here.
  useSettings.setState({ xmppWsUrl: mama.wsUrl, omemoDeviceTrust: {} });
  await connectXmpp(mama);
  await loadKeys(mama.jid);
  await vi.waitFor(() => expect(omemoManager.isReady()).toBe(true), LIMIT);
  const phone = await startDevice(mama, 'phone');
  devices.push(phone);
  return { mama, papa, stranger, phone };
}

/** The code as another device would show it: this page plays the new one as well. */
async function shownBy({ manager, account }: TestDevice, payload: string): Promise<string> {
  const code = codeIn(payload);
  // The signature covers the account, the id and the key of the code. The page's own fingerprint
  // and signature are then replaced, so the code appears to come from the other device.
  const proof = await manager.proveTransferCode(signedPart(account.jid, code));
  const fp = proof.fingerprint.replaceAll(' ', '');
  return encodeTransferCode({ ...code, fp, sig: proof.signatureB64 });
}

function codeIn(payload: string) {
  const code = parseTransferCode(payload);
  if (!code) throw new Error('no code');
  return code;
}

function message(me: string, peer: string, id: string, fields: Partial<ChatMessage> = {}) {
  const ends = fields.mine ? { from: me, to: peer } : { from: peer, to: me };
  // The id is also the timestamp, so it has to be a number in text form. `fields` comes last and
  // may override the defaults.
  return { id, ...ends, body: `text ${id}`, ts: Number(id), mine: false, ...fields };
}

/** Opens a session whose end is a promise. */
async function receive(onStatus: (text: string) => void = () => {}) {
  let end: { onDone(received: ReceivedHistory): void; onError(text: string): void };
  // Success and failure both resolve, so a test compares the outcome instead of catching it. The
  // executor runs at once, which means `end` is set before the session can call it.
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

async function send(code: string): Promise<SentHistory | string> {
  // A device that this one has never seen can't be marked as verified.
  const prepared = { ...(await prepareHistorySend(code)), deviceId: 7 };
  return new Promise((resolve) => {
    const callbacks = { onStatus: () => {}, onDone: resolve, onError: resolve };
    void sendHistoryTransfer(prepared, { markVerified: true }, callbacks);
  });
}

it('finds a code in a text and takes nothing else for one', () => {
  const code = { id: '0123456789abcdef', k: 'B-_k', fp: 'AB', sig: 'Uw==' };
  const text = encodeTransferCode(code);
  const middle = text.length - 20;
  // The second text is broken inside the coded part. In the third, removing the spaces joins
  // `thankyou` to the code, and only the cut at the closing brace gets rid of it.
  for (const pasted of [
    text,
    `Код: ${text.slice(0, middle)}\n  ${text.slice(middle)}\nна новом`,
    `${text} thank you`,
  ]) {
    expect(parseTransferCode(pasted)).toEqual(code);
  }
  // One digit below the least of 16, letters that aren't hexadecimal, and one digit above the most
  // of 64.
  for (const id of ['0123456789abcde', 'g'.repeat(16), 'a'.repeat(65)]) {
    expect(parseTransferCode(encodeTransferCode({ ...code, id }))).toBeNull();
  }
  // The cut at 40 leaves 16 characters after the 24 of the prefix: 12 bytes of JSON with no
  // closing brace.
  for (const other of ['', text.slice(5), text.slice(0, 40), 'ruredazidar-transfer:v1:']) {
    expect(parseTransferCode(other)).toBeNull();
  }
});

it('brings the whole history over the server to the device that showed the code', async () => {
  const { mama, papa, phone } = await startTwoDevices();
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
  // Has neither text nor a retraction, so it is left behind. The four messages of `list` and the
  // one in `notes` make the 5 expected below; the retracted one counts although its body is empty.
  const unsentFile = message(me, papa.jid, '5', { mine: true, body: '', mediaKind: 'image' });
  session().setContacts([{ jid: papa.jid, name: 'Папа' }]);
  useSession.setState({
    messages: { [chat]: [...list, unsentFile], [notes]: [message(me, me, '6')] },
  });

  // Both devices are this page: the new one begins with what it could fetch and not open.
  const locked = message(me, papa.jid, '1', { body: '🔒', omemoError: true, encrypted: true });
  const older = message(me, papa.jid, '2', about);
  // The store is swapped when the download begins: the sender has read its history by then, and
  // nothing has been merged yet. Contacts are emptied too, so the name checked below can only come
  // from the archive.
  const { payload, done } = await receive((status) => {
    if (status !== 'Скачиваю архив…') return;
    useSession.setState({ messages: { [chat]: [locked, older] }, contacts: [] });
  });
  const trustRefusal = 'Сначала загрузите отпечаток устройства.';
  expect(await send(await shownBy(phone, payload))).toMatchObject({ messages: 5, trustRefusal });
  expect(await done).toEqual({ chats: 2, messages: 5, place: 'tab' });
  const [first, second, third, fourth] = list;
  // The locked copy gives way to the readable message and the older copy to the edited one. What
  // was still being sent arrives as `sent`.
  expect(session().messages[chat]).toEqual([first, second, third, { ...fourth, receipt: 'sent' }]);
  expect(session().messages[notes]).toHaveLength(1);
  expect(findContact(session().contacts, papa.jid)?.name).toBe('Папа');

  // With both chats cleared the count is 0, and sending stops before it seals anything.
  session().clearChat(papa.jid);
  session().clearChat(me);
  const again = await shownBy(phone, (await receive()).payload);
  expect(await send(again)).toBe('История пуста – переносить нечего');
});

it('sends nothing for a code that no device of the account has signed', async () => {
  const { mama, phone, stranger } = await startTwoDevices();
  const code = await shownBy(phone, (await receive()).payload);
  expect(await prepareHistorySend(code)).toMatchObject({
    deviceId: phone.deviceId,
    isVerified: false,
  });
  // The same code is read twice, so only the approval in between can change `isVerified`.
  await approve(phone, { trust: deviceTrust });
  expect(await prepareHistorySend(code)).toMatchObject({ isVerified: true });

  const thief = await startDevice(stranger, 'desk');
  devices.push(thief);
  const { publicKey } = await newEcdhKeyPair();
  const k = await exportPublicKeyB64url(publicKey);
  const stolen = encodeTransferCode({ ...codeIn(code), k });
  // Only the account is swapped, so the stranger's device signs the correct text for this account;
  // what is wrong is the signer alone.
  const thiefsOwn = await shownBy({ ...thief, account: mama }, stolen);
  const { fp } = codeIn(code);
  // In order: a genuine signature beside another key, a foreign signer, a foreign signature under
  // the genuine fingerprint, an unusable signature, and none at all. The last is refused before
  // any device is looked up.
  const refused: [string, string][] = [
    [stolen, 'не ваше устройство'],
    [thiefsOwn, 'не ваше устройство'],
    [encodeTransferCode({ ...codeIn(thiefsOwn), fp }), 'не ваше устройство'],
    [encodeTransferCode({ ...codeIn(code), sig: '?' }), 'не ваше устройство'],
    [encodeTransferCode({ ...codeIn(code), sig: '' }), 'Код без подписи'],
  ];
  // Run together because an unknown signer is looked up again after 2.5 seconds; the four foreign
  // codes would take ten seconds in turn.
  await Promise.all(
    refused.map(async ([text, reason]) => {
      // Acceptance becomes a text as well, so a code that gets through fails the comparison below.
      const failure = await prepareHistorySend(text).then(() => 'accepted', errorText);
      expect(failure).toContain(reason);
    }),
  );
});

/** An archive as the old device makes it, on a web server, and the notice of it. */
async function offer(payload: string, messages: MessageMap, text?: string) {
  const code = codeIn(payload);
  const { privateKey, publicKey } = await newEcdhKeyPair();
  const key = await deriveTransferKey(privateKey, await importPublicKeyB64url(code.k), code.id);
  // A given `text` is sealed with the right key and hash, so such an archive can only be refused
  // for its content.
  const { file, sha } = await sealArchive(key, text ? [text] : archiveText(ME, messages));
  const base64 = bytesToBase64(new Uint8Array(await file.arrayBuffer()));
  const { url } = await startSecureFileServer({ '/archive': { base64 } });
  const spub = await exportPublicKeyB64url(publicKey);
  return { id: code.id, url: `${url}/archive`, spub, sha };
}

/**
 * Gives back whether the handler took the stanza. By default it comes from another resource of the
 * same account.
 */
const tell = (notice: Record<string, string>, from = `${ME}/old`, name = 'transfer') =>
  handleTransferStanza(
    xml(
      'message',
      { from, to: ME, type: 'headline' },
      xml(name, { xmlns: TRANSFER_NS, ...notice }),
    ),
  );

it('changes nothing for a damaged, foreign or forged archive', async () => {
  session().setOnline(`${ME}/new`);
  await loadKeys(ME);
  const chats = { [conversationKey(ME, PAPA)]: [message(ME, PAPA, '1')] };
  // The leading `x` makes the first half of the key a different account, so this chat belongs to
  // somebody else.
  const strange = { [`x${ME}|${PAPA}`]: [message(ME, PAPA, '2')] };
  const { publicKey } = await newEcdhKeyPair();
  const otherKey = await exportPublicKeyB64url(publicKey);
  // Each case has the expected reason, the fields that replace those of a true notice, and
  // sometimes a raw text to seal. The last two texts are cut off in the middle of a list and
  // nested a million levels deep.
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
    // The stranger's notice was a true one: had it counted, the session could have ended with a
    // history instead of this reason.
    expect(await done).toContain(reason);
  }
  // Holds for the archive that breaks off halfway too: nothing of it was merged.
  expect(session().messages).toEqual({});

  const { payload, done } = await receive();
  tell(await offer(payload, { ...chats, ...strange }));
  // The foreign chat is left out and not counted, while the rest of the same archive is still
  // taken.
  expect(await done).toMatchObject({ chats: 1, messages: 1 });
  expect(session().messages).toEqual(chats);
});

it('says of a history that the new device would refuse that it is too long', async () => {
  const [old, other] = await Promise.all([newEcdhKeyPair(), newEcdhKeyPair()]);
  const keys = await deriveTransferKey(old.privateKey, other.publicKey, '1');
  const piece = 'x'.repeat(2 ** 22);
  // 257 pieces of 2^22 characters are one piece more than 2^30. They are all the same string, so
  // the page needn't hold a gigabyte of text.
  const text = Array.from({ length: 257 }, () => piece);
  await expect(sealArchive(keys, text)).rejects.toMatchObject({ code: 'transfer_too_long' });
});

it('waits ten minutes for news, and as long as it takes for the archive', async () => {
  session().setOnline(`${ME}/new`);
  await loadKeys(ME);
  // Only timeouts are faked; key derivation, the worker and the download go on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const late = await receive();
  vi.advanceTimersByTime(600_000);
  expect(await late.done).toContain('Время ожидания вышло');

  const { id, payload, done } = await receive((status) => {
    // Ten more minutes pass once the download has begun, and they must not end the session.
    if (status === 'Скачиваю архив…') vi.advanceTimersByTime(600_000);
  });
  // Three rounds make 1500 seconds, far beyond the limit of 600. The session lasts only if each
  // `preparing` starts the wait afresh.
  for (let round = 0; round < 3; round++) {
    vi.advanceTimersByTime(500_000);
    tell({ id }, `${ME}/old`, 'preparing');
  }
  tell(await offer(payload, { [conversationKey(ME, PAPA)]: [message(ME, PAPA, '1')] }));
  expect(await done).toMatchObject({ messages: 1 });

  const left = await receive();
  // After this, neither a valid notice nor the end of the waiting time may call back.
  cancelHistoryReceive(left.id);
  tell(await offer(left.payload, {}));
  vi.advanceTimersByTime(600_000);
  // `left.done` stands first, so it would win the race if it had settled.
  expect(await Promise.race([left.done, 'nothing'])).toBe('nothing');
});
