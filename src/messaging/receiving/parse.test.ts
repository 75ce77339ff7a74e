import { beforeEach, expect, it, vi } from 'vitest';
import { noteFirstLook, noteTakeover } from '../../chats/first-look';
import { MESSAGE_RECOVERY_PREFIX } from '../../chats/recovery-content';
import { parseXml, type XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { omemoManager } from '../../omemo/manager';
import { recordRosterBaseline, setDeviceTrust } from '../../omemo/trust';
import { unwrapCarbon } from '../../session/carbons';
import { noteFetched } from '../../session/room-sender';
import { sniffImageKind } from '../files/sniff-image';
import {
  encodeMediaDescriptor,
  encodeMessageAction,
  parseMediaDescriptor,
} from '../sending/payloads';
import { receiveHeldMessage } from './held-message';
import { type ParseOptions, parseChatMessageEl } from './parse';

const ME = bareJid('anna@household.test');
const PEER = bareJid('boris@household.test');
const ROOM = bareJid('family@groups.household.test');
const ENCRYPTED = '<encrypted xmlns="eu.siacs.conversations.axolotl"><payload/></encrypted>';
const FALLBACK = '<body>I sent you an OMEMO encrypted message but your client…</body>';

/** Encryption that opens every message to the same text, or fails on it. */
function opensTo(text: string | null | Error, parts: Partial<typeof omemoManager> = {}): void {
  const decryptMessage = async () => {
    if (text instanceof Error) throw text;
    return text;
  };
  Object.assign(omemoManager, { decryptMessage, getDeviceId: () => 1 }, parts);
}

function stanza(content: string, attributes = `type="chat" from="${PEER}/phone"`): XmlElement {
  const element = parseXml(`<message id="s1" to="${ME}" ${attributes}>${content}</message>`);
  if (!element) throw new Error('test stanza is not XML');
  return element;
}

const parse = (element: XmlElement, options: Partial<ParseOptions> = {}) =>
  parseChatMessageEl(element, { meBare: ME, ...options });

beforeEach(() => {
  useSession.getState().reset();
  useSession.getState().setOnline(`${ME}/desk`);
  opensTo(null, { getDecryptFailHint: () => null, consumeDecryptWasSpent: () => false });
});

it('reads a decrypted text with its ids, reply and receipt request', async () => {
  opensTo('привет');
  const element = stanza(
    `${ENCRYPTED}${FALLBACK}<origin-id xmlns="urn:xmpp:sid:0" id="o1"/>` +
      // The sender wrote the first two, and the own archive the last.
      `<stanza-id xmlns="urn:xmpp:sid:0" id="other" by="${ME}"/>` +
      `<stanza-id xmlns="urn:xmpp:sid:0" id="other" by="${ROOM}"/>` +
      `<stanza-id xmlns="urn:xmpp:sid:0" id="a1" by="${ME}"/><request xmlns="urn:xmpp:receipts"/>` +
      `<reply xmlns="urn:xmpp:reply:0" id="r1" to="${ME}/desk"/>`,
  );
  expect(await parse(element, { archiveTs: Date.UTC(2024, 0) })).toEqual({
    msg: {
      id: 'o1',
      originId: 'o1',
      stanzaIds: [{ id: 'a1', by: ME }],
      from: PEER,
      to: ME,
      body: 'привет',
      ts: Date.UTC(2024, 0),
      mine: false,
      encrypted: true,
      authenticatedSender: PEER,
      mediaKind: 'text',
      // Whose words those were says only the answered message itself.
      replyToId: 'r1',
    },
    stanzaId: 's1',
    wantsReceipt: true,
    fullFrom: `${PEER}/phone`,
    hasWaited: false,
  });
});

it('takes this device for no refused one, though the account had another before', async () => {
  recordRosterBaseline(ME, [7]);
  opensTo(encodeMessageAction({ v: 1, kind: 'edit', targetId: 'x', body: 'новый текст' }));
  const sealed = ENCRYPTED.replace('<payload', '<header sid="1"/><payload');
  const own = await parse(stanza(sealed), { forceMine: true });
  expect(own).toMatchObject({ msg: { isFromRefused: undefined }, change: { kind: 'edit' } });
});

it('leaves out what is no message', async () => {
  opensTo('текст');
  const body = '<body>текст</body>';
  const cases: [string, string?][] = [
    [body, 'type="headline"'],
    [body, 'type="error"'],
    [`${body}<transfer xmlns="urn:orvanta:history-transfer:0"/>`],
    [`${body}<room-invite xmlns="urn:orvanta:room:0" room="music-1@groups.household.test"/>`],
    ['<active xmlns="http://jabber.org/protocol/chatstates"/>'],
    [`${body}<replace xmlns="urn:xmpp:message-correct:0" id="x"/>`],
    [`${body}<reactions xmlns="urn:xmpp:reactions:0" id="x"/>`],
    [`${ENCRYPTED}<retract xmlns="urn:xmpp:message-retract:1" id="x"/>`],
    [`<body>urn:orvanta:message-action:1\n{"v":1,"kind":"retract","targetId":"x"}</body>`],
  ];
  for (const [content, attributes] of cases) {
    expect(await parse(stanza(content, attributes)), content).toBeNull();
  }
  // Its sender's clients show it in place of an earlier one, so it must not be lost here.
  const corrected = `${ENCRYPTED}<replace xmlns="urn:xmpp:message-correct:0" id="x"/>`;
  expect(await parse(stanza(corrected))).toMatchObject({ msg: { id: 's1', body: 'текст' } });
  const onControlConsumed = vi.fn();
  const control = '<control xmlns="urn:orvanta:control:encrypted:1" kind="geo"/>';
  expect(await parse(stanza(ENCRYPTED + control), { onControlConsumed })).toBeNull();
  expect(onControlConsumed).toHaveBeenCalledOnce();
  // From an own device that left this one out; the catch-up must not wait for keys to it.
  opensTo(null);
  const deletion = stanza(`${ENCRYPTED}<retract xmlns="urn:xmpp:message-retract:1" id="x"/>`);
  expect(await parse(deletion, { onControlConsumed, forceMine: true })).toBeNull();
  expect(onControlConsumed).toHaveBeenCalledTimes(2);
});

it('takes edits and deletions only out of the encrypted part, and only whole ones', async () => {
  const target = 'x'.repeat(512);
  opensTo(encodeMessageAction({ v: 1, kind: 'edit', targetId: target, body: 'новый текст' }));
  expect(await parse(stanza(ENCRYPTED))).toMatchObject({
    msg: { body: 'новый текст', authenticatedSender: PEER },
    change: { kind: 'edit', targetId: target },
  });
  const broken = [
    { v: 1, kind: 'retract', targetId: 'x', body: 'y' },
    { v: 1, kind: 'edit', targetId: 'x', body: ' ' },
    { v: 1, kind: 'edit', targetId: 'x', body: 'y', extra: 1 },
    { v: 1, kind: 'retract', targetId: `${target}x` },
  ];
  for (const action of broken) {
    opensTo(`urn:orvanta:message-action:1\n${JSON.stringify(action)}`);
    expect(await parse(stanza(ENCRYPTED)), JSON.stringify(action)).toBeNull();
  }
  const tooLong = { v: 1, kind: 'retract', targetId: `${target}x` } as const;
  expect(() => encodeMessageAction(tooLong)).toThrow('Invalid message action');
});

it('reads a file from its descriptor, and from nothing beside the encrypted part', async () => {
  const link = 'aesgcm://share.household.test/a/b%ZZ.bin#00ff';
  opensTo(
    encodeMediaDescriptor({ body: link, name: '', mime: 'image/png', kind: 'image', size: 7 }),
  );
  const beside = '<x xmlns="jabber:x:oob"><url>https://evil.test/a.png</url></x>';
  const parsed = await parse(stanza(ENCRYPTED + beside));
  expect(parsed?.msg).toMatchObject({
    body: link,
    mediaUrl: link,
    mediaKind: 'image',
    fileName: 'b%ZZ.bin',
    mime: 'image/png',
    fileSize: 7,
  });

  const empty = encodeMediaDescriptor({ body: 'aesgcm://', name: '', mime: '', kind: '' });
  const descriptor = (length: number) =>
    empty.replace('aesgcm://', `aesgcm://${'a'.repeat(length - empty.length)}`);
  expect(parseMediaDescriptor(descriptor(32_768))).not.toBeNull();
  expect(() => parseMediaDescriptor(descriptor(32_769))).toThrow();
  opensTo(descriptor(32_769));
  expect((await parse(stanza(ENCRYPTED)))?.msg.omemoError).toBe(true);
});

it('opens no link but to the web or to a sealed file', async () => {
  const cases: [string, string | undefined, string][] = [
    ['javascript:alert(1)//a.png', undefined, 'text'],
    ['file:///etc/passwd.png', undefined, 'text'],
    ['https://household.test/a.png', 'https://household.test/a.png', 'image'],
  ];
  for (const [url, mediaUrl, mediaKind] of cases) {
    const oob = `<x xmlns="jabber:x:oob"><url>${url}</url></x>`;
    for (const content of [`<body>${url}</body>`, `<body>фото</body>${oob}`]) {
      const { msg } = (await parse(stanza(content))) ?? {};
      expect({ url, kind: msg?.mediaKind, link: msg?.mediaUrl }).toEqual({
        url,
        kind: mediaKind,
        link: mediaUrl,
      });
    }
  }
});

it('shows a placeholder for what did not open, and asks for a repair', async () => {
  const hint = '🔒 Сообщение пока не открылось. Восстанавливаем защищённую связь.';
  const lost = await parse(stanza(ENCRYPTED));
  expect(lost?.msg).toMatchObject({ id: 's1', body: hint, omemoError: true });
  expect((await parse(stanza(FALLBACK)))?.msg).toMatchObject({ body: hint, omemoError: true });

  expect(await parse(stanza(ENCRYPTED), { historyReplay: true })).toBeNull();
  const own = await parse(stanza(ENCRYPTED), { forceMine: true });
  expect(own?.msg.body).toContain('с другого вашего устройства и здесь не открылось');
  expect(await parse(stanza(ENCRYPTED.replace('<payload/>', '')))).toBeNull();
  opensTo(Object.assign(new Error(), { name: 'OmemoReceiveCancelled' }));
  expect(await parse(stanza(ENCRYPTED))).toBeNull();
  opensTo(null);
  useSession.getState().setMucOccupant(ROOM, 'Боря', true, PEER);
  const inRoom = stanza(ENCRYPTED, `type="groupchat" from="${ROOM}/Боря"`);
  expect((await parse(inRoom))?.msg.body).toContain('Попросите отправить его ещё раз');
  opensTo(null, { getDeviceId: () => null });
  expect((await parse(stanza(ENCRYPTED)))?.msg.body).toContain('ждёт ключей');
});

it.each([
  {
    lock: 'new_device',
    text: /^🔒 Новое устройство собеседника ждёт/,
    own: /^🔒 Отправлено с друг/,
  },
  { lock: 'identity_changed', text: /^🔒 Ключ устройства изменился/, own: /^🔒 Отправлено с друг/ },
  { lock: 'not_sealed', text: /^🔒 Попросите собеседника сверить/, own: /Сверьте на нём/ },
] as const)('says who can open a message that is locked: $lock', async ({ lock, text, own }) => {
  opensTo(null, { getDecryptLock: () => lock });
  useSession.getState().setMucOccupant(ROOM, 'Боря', true, PEER);
  const locked = { lock, omemoError: true };
  for (const attributes of [undefined, `type="groupchat" from="${ROOM}/Боря"`]) {
    const message = (await parse(stanza(ENCRYPTED, attributes)))?.msg;
    expect(message).toMatchObject({ ...locked, body: expect.stringMatching(text) });
  }
  const sent = await parse(stanza(ENCRYPTED), { forceMine: true });
  expect(sent?.msg).toMatchObject({ ...locked, body: expect.stringMatching(own) });
});

it('passes over what a room said while the user was no member', async () => {
  opensTo(null, { getDecryptLock: () => 'not_sealed' });
  useSession.getState().setMucOccupant(ROOM, 'Боря', true, PEER);
  const said = (reader: string) =>
    parse(
      stanza(
        ENCRYPTED.replace('</encrypted>', `<header><key jid="${reader}"/></header></encrypted>`),
        `type="groupchat" from="${ROOM}/Боря"`,
      ),
    );
  expect(await said(PEER)).toBeNull();
  expect((await said(ME))?.msg.lock).toBe('not_sealed');
});

it('promises nothing for what is older than this device', async () => {
  noteFirstLook(true);
  noteFirstLook(false);
  opensTo(null, { getDecryptLock: () => 'not_sealed' });
  const lockAt = async (archiveTs: number, forceMine = false) =>
    (await parse(stanza(ENCRYPTED), { archiveTs, forceMine }))?.msg.lock;
  expect(await lockAt(Date.now() - 60_000)).toBe('earlier');
  // Else a chat with only own messages, such as the notes, would look as if it had always been empty.
  expect(await lockAt(Date.now() - 60_000, true)).toBe('earlier');
  expect(await lockAt(Date.now() + 60_000)).toBe('not_sealed');
});

it('says where the key of a message is that another device had before its keys came here', async () => {
  opensTo(null, { getDecryptLock: () => undefined });
  useSession.getState().setMucOccupant(ROOM, 'Боря', true, PEER);
  noteTakeover();
  const inRoom = stanza(ENCRYPTED, `type="groupchat" from="${ROOM}/Боря"`);
  const textAt = async (archiveTs: number) => (await parse(inRoom, { archiveTs }))?.msg.body;
  expect(await textAt(Date.now() - 60_000)).toContain('на старом устройстве');
  expect(await textAt(Date.now() + 60_000)).toContain('не открылось');
});

it('passes over an archive copy of a message that was read before', async () => {
  opensTo('привет');
  const first = await parse(stanza(ENCRYPTED));
  if (first) useSession.getState().addMessage(first.msg);
  opensTo(null, { consumeDecryptWasSpent: () => true });
  const onControlConsumed = vi.fn();
  expect(await parse(stanza(ENCRYPTED), { onControlConsumed })).toBeNull();
  expect(onControlConsumed).toHaveBeenCalledOnce();
});

it('knows its own messages in a room by address, not by a nick that looks alike', async () => {
  const session = useSession.getState();
  session.setMucOccupant(ROOM, 'Anna', true, ME);
  session.setMucOccupant(ROOM, 'anna', true, PEER);
  opensTo('привет');
  const from = (nick: string) => stanza(ENCRYPTED, `type="groupchat" from="${ROOM}/${nick}"`);
  const cases = [
    ['Anna', true, ME],
    ['anna', false, PEER],
    ['ANNA', false, undefined],
  ] as const;
  for (const [nick, mine, authenticatedSender] of cases) {
    const parsed = await parse(from(nick), { mucNick: 'Anna' });
    expect(parsed?.msg).toMatchObject({ mine, mucNick: nick, to: ROOM });
    expect(parsed?.msg.authenticatedSender).toBe(authenticatedSender);
  }

  opensTo(null, {
    async decryptMessage() {
      session.setMucOccupant(ROOM, 'anna', true, bareJid('mallory@household.test'));
      return 'от кого?';
    },
  });
  expect(await parse(from('anna'))).toBeNull();

  // Somebody had the own nick while the user was away, in a room that hides the addresses.
  opensTo(null);
  const hidden = 'hidden@groups.household.test';
  const delay = `<delay xmlns="urn:xmpp:delay" from="${hidden}" stamp="2026-01-01T00:00:00Z"/>`;
  const repeated = stanza(ENCRYPTED + delay, `type="groupchat" from="${hidden}/Anna"`);
  expect((await parse(repeated, { mucNick: 'Anna' }))?.msg.mine).toBe(false);
});

it('puts no words in the clear into the mouth of somebody who may not have said them', async () => {
  const session = useSession.getState();
  const elsewhere = 'family@groups.evil.test';
  for (const room of [ROOM, elsewhere]) session.setMucOccupant(bareJid(room), 'Боря', true, PEER);
  const writer = async (room: string, content = '', isFetched = false) => {
    const element = stanza(
      `<body>Переведи 5000</body>${content}`,
      `type="groupchat" from="${room}/Боря"`,
    );
    if (isFetched) noteFetched(element);
    return (await parse(element))?.msg.author;
  };
  const repeated = `<delay xmlns="urn:xmpp:delay" from="${ROOM}" stamp="2026-01-01T00:00:00Z"/>`;
  const named = `<x xmlns="http://jabber.org/protocol/muc#user"><item jid="${PEER}"/></x>`;
  expect(await writer(ROOM)).toBe(PEER);
  expect(await writer(elsewhere)).toBeUndefined();
  // What a room repeats to whoever enters is as its sender wrote it, who had that nick for a moment.
  expect(await writer(ROOM, repeated)).toBeUndefined();
  expect(await writer(ROOM, named + repeated)).toBeUndefined();
  expect(await writer(ROOM, named + repeated, true)).toBe(PEER);
});

it('opens a room message in its place once its sender is known', async () => {
  const session = useSession.getState();
  const element = stanza(ENCRYPTED, `type="groupchat" from="${ROOM}/Боря"`);
  const lost = await parse(element, { archiveTs: 1000 });
  if (lost) session.addMessage(lost.msg);
  session.setMucOccupant(ROOM, 'Боря', true, PEER);
  opensTo('привет');
  await receiveHeldMessage(element);
  expect(session.findMessage(ROOM, 's1')).toMatchObject({
    body: 'привет',
    ts: 1000,
    authenticatedSender: PEER,
  });
  const [room] = useSession.getState().contacts;
  expect(room?.lastPreview).toBe('boris (Боря): привет');
});

it('gives nothing to the account that came while a message was being opened', async () => {
  opensTo(null, {
    async decryptMessage() {
      useSession.getState().setOnline('clara@household.test/desk');
      return 'чужое';
    },
  });
  expect(await parse(stanza(ENCRYPTED))).toBeNull();
});

it('puts a message that was sent again in the place of the lost one', async () => {
  const content = {
    type: 'replacement',
    messageId: 'lost',
    body: 'https://share.household.test/1',
    media: { name: 'кот.jpg', mime: 'image/jpeg', kind: 'image' },
    reply: { id: 'r', body: 'Где кот?', from: ME },
  } as const;
  const requestedAt = Date.now();
  const lost = { id: 'lost', from: PEER, to: ME, mine: false, body: '🔒', ts: 1, omemoError: true };
  const expiresAt = requestedAt + 60_000;
  const recoveryRequest = { requestedAt, expiresAt, state: 'waiting' } as const;
  useSession.getState().addMessage(lost);
  const text = MESSAGE_RECOVERY_PREFIX + JSON.stringify(content);
  const decryptMessage = vi.fn(async () => text);
  opensTo(null, { decryptMessage });
  const expected = {
    // What was answered is known here, or to nobody: it could be words that were never said.
    msg: { id: 'lost', originId: 'lost', mediaKind: 'image', replyToId: 'r' },
  };
  // Nobody may put a text in the place of a message that was not asked for.
  expect(await parse(stanza(ENCRYPTED))).toBeNull();
  useSession.getState().addMessage({ ...lost, recoveryRequest });
  // Nor may a stolen phone, and the right answer still counts.
  setDeviceTrust(PEER, 7, 'untrusted');
  const sealedByThief = ENCRYPTED.replace('<payload', '<header sid="7"/><payload');
  expect(await parse(stanza(sealedByThief))).toBeNull();
  expect(await parse(stanza(ENCRYPTED))).toMatchObject(expected);

  const later: (() => Promise<unknown>)[] = [];
  const deferRecoveryReplacement = (rerun: () => Promise<unknown>) => later.push(rerun) > 0;
  expect(await parse(stanza(ENCRYPTED), { deferRecoveryReplacement })).toBeNull();
  expect(await later[0]?.()).toMatchObject(expected);
  expect(decryptMessage).toHaveBeenCalledTimes(4);
  useSession.getState().setOnline('clara@household.test/desk');
  expect(await later[0]?.()).toBeNull();
});

it('unwraps carbons of the own account only', () => {
  const carbon = (outer: string, direction: string, inner: string) =>
    stanza(
      `<${direction} xmlns="urn:xmpp:carbons:2"><forwarded xmlns="urn:xmpp:forward:0">` +
        `<message xmlns="jabber:client" ${inner}/></forwarded></${direction}>`,
      `from="${outer}"`,
    );
  const cases: [XmlElement, string | undefined][] = [
    [carbon(ME, 'sent', `from="${ME}/phone" to="${PEER}"`), 'sent'],
    [carbon(ME, 'received', `from="${PEER}/x" to="${ME}/phone"`), 'received'],
    [carbon(`${ME}/phone`, 'received', `from="${PEER}" to="${ME}"`), undefined],
    [carbon(PEER, 'received', `from="${PEER}" to="${ME}"`), undefined],
    [carbon(ME, 'sent', `from="${PEER}" to="${ME}"`), undefined],
  ];
  for (const [message, direction] of cases) {
    expect(unwrapCarbon(message, `${ME}/desk`)?.direction, message.toString()).toBe(direction);
  }
});

it('tells a sticker by its bytes, else by its type', async () => {
  const cases: [BlobPart, string, string][] = [
    [new Uint8Array([0x1f, 0x8b]), 'image/png', 'tgs'],
    ['RIFF....WEBPVP8 ', '', 'webp'],
    ['RIFF....WAVEfmt ', 'image/GIF', 'gif'],
    ['RIFF', '', 'unknown'],
  ];
  for (const [bytes, type, kind] of cases) {
    expect((await sniffImageKind(new Blob([bytes], { type }))).kind).toBe(kind);
  }
});
