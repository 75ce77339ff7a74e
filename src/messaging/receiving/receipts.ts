import { perAccount } from '../../chats/account';
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact } from '../../chats/contact-list';
import { provenName } from '../../chats/sender-name';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { mayHearOfUser } from '../../chats/unanswered';
import { type BareJid, bareJid, jidResource } from '../../common/jid';
import { isRecord, withoutKey } from '../../common/record';
import { appLog } from '../../platform/log';
import { StanzaTooLong } from '../../session/client';
import { isRepeated, nameInArchive } from '../../session/room-sender';
import { getXmpp } from '../../session/runtime';
import { applyDisplayedSync } from './displayed-sync';

interface MarkerOptions {
  group?: boolean;
  /** The last line about a missed call, which the own other devices have as well. */
  missedCall?: string;
}

interface MarkerContext {
  /** The message was sent from another device of the account. */
  carbonSent?: boolean;
  meBare: BareJid;
}

/** How far the user has read a chat. */
interface Mark {
  id: string;
  options?: MarkerOptions;
  /** It is on its way to the server, or has arrived there. */
  isSent: boolean;
}

/** The marks that the server isn't known to have, by chat: the program may end before the line is back. */
const untakenMarks = perAccount(({ record }) => record('orvanta.untakenMarks.v1:', readMarks));

const lastMarkedByPeer = perAccount(() => new Map(Object.entries(untakenMarks().read())));

/** The messages whose receipts may not have reached the server, with their senders. */
const unconfirmed = perAccount(() => new Map<string, BareJid>());

/** Tells the sender that a message has arrived. Never fails. */
export async function sendReceipt(to: BareJid, messageId: string): Promise<void> {
  if (!messageId || !mayHearOfUser(to)) return;
  const waiting = unconfirmed();
  waiting.set(messageId, to);
  const received = xml('received', { xmlns: NS.RECEIPTS, id: messageId });
  const attributes = { type: 'chat', to, id: newStanzaId('rcpt') };
  const isTaken = await sendQuietly(xml('message', attributes, received), 'receipt send failed');
  if (isTaken) waiting.delete(messageId);
}

/**
 * Online step, before new messages come: sends the receipts and markers that the last line took with
 * it, and tells people what was read without one.
 */
export function repeatReceipts(): void {
  for (const [messageId, to] of unconfirmed()) void sendReceipt(to, messageId);
  for (const [chat, { options }] of lastMarkedByPeer()) {
    if (!options?.group) repeatMarker(bareJid(chat));
  }
}

/** Tells a chat what was read when it could not hear it. A room hears only who has entered. */
export function repeatMarker(chat: BareJid): void {
  const mark = lastMarkedByPeer().get(chat);
  if (mark) markChatDisplayed(chat, [mark.id], mark.options);
}

/** Tells a person or a room up to which message the user has read. Never fails; false if it got lost. */
async function sendDisplayedMarker(
  to: string,
  messageId: string,
  { group = false, missedCall }: MarkerOptions = {},
): Promise<boolean> {
  if (!messageId) return false;
  const displayed = (id: string) => xml('displayed', { xmlns: NS.CHAT_MARKERS, id });
  const marker = xml(
    'message',
    { type: group ? 'groupchat' : 'chat', to: bareJid(to), id: newStanzaId('mark') },
    displayed(messageId),
    missedCall && missedCall !== messageId && displayed(missedCall),
    group ? null : xml('received', { xmlns: NS.RECEIPTS, id: messageId }),
    xml('store', { xmlns: NS.HINTS }),
  );
  return sendQuietly(marker, 'displayed send failed');
}

/** Marks the last of these messages, once. */
export function markChatDisplayed(
  peer: BareJid,
  ids: readonly string[],
  options?: MarkerOptions,
): void {
  const id = ids.at(-1);
  const last = lastMarkedByPeer().get(peer);
  const isSame = last?.id === id && last?.options?.missedCall === options?.missedCall;
  if (!id || (isSame && last?.isSent)) return;
  if (!options?.group && !mayHearOfUser(peer)) return;
  const mark = { id, options, isSent: true };
  const untaken = untakenMarks();
  lastMarkedByPeer().set(peer, mark);
  untaken.write({ ...untaken.read(), [peer]: { ...mark, isSent: false } });
  void sendDisplayedMarker(peer, id, options).then((isTaken) => {
    mark.isSent = isTaken;
    const kept = untaken.read();
    if (isTaken && kept[peer]?.id === id) untaken.write(withoutKey(kept, peer));
  });
}

/** Takes the receipts and markers out of a message; true when nothing else is in it. */
export function handleReceiptsMarkers(message: XmlElement, context: MarkerContext): boolean {
  const hasBody = Boolean(message.getChildText('body'));
  const displayed = message.getChild('displayed', NS.CHAT_MARKERS)?.attrs.id;
  if (displayed) {
    takeDisplayed(message, displayed, context);
    if (!hasBody) return true;
  }
  const received =
    message.getChild('received', NS.RECEIPTS) ?? message.getChild('received', NS.CHAT_MARKERS);
  if (!received || hasBody) return false;
  const { id } = received.attrs;
  if (id) useSession.getState().updateReceipt(id, 'delivered', peerOf(message, context));
  return true;
}

function takeDisplayed(message: XmlElement, id: string, context: MarkerContext): void {
  const session = useSession.getState();
  const peer = peerOf(message, context);
  const isGroup = message.attrs.type === 'groupchat';
  const nick = isGroup ? jidResource(message.attrs.from ?? '') : '';
  if (nick) {
    // Nicks change hands, and anybody can take one for a moment.
    const person = readerInRoom(message);
    session.addMessageReader(peer, id, person ?? provenName(nick, null));
  }
  if (isGroup ? isFromOwnDevice(message, context.meBare) : isOwn(message, context)) {
    // Another device has read up to here, which says nothing about later messages.
    if (!peer || peer === context.meBare) return;
    appLog.info('msg', 'прочитано на другом устройстве', { peer });
    applyDisplayedSync(peer, id);
    const [, missedCall] = message.getChildren('displayed', NS.CHAT_MARKERS);
    if (missedCall?.attrs.id) session.markReadUpTo(peer, missedCall.attrs.id);
    return;
  }
  session.updateReceipt(id, 'displayed', peer);
  if (!isGroup) notePeerRead(peer, id);
}

/** The chat that a marker speaks about: a person can't vouch for messages to somebody else. */
function peerOf(message: XmlElement, context: MarkerContext): BareJid {
  const isToPeer = message.attrs.type !== 'groupchat' && isOwn(message, context);
  return bareJid((isToPeer ? message.attrs.to : message.attrs.from) ?? '');
}

function isOwn(message: XmlElement, { carbonSent, meBare }: MarkerContext): boolean {
  return carbonSent === true || bareJid(message.attrs.from ?? '') === meBare;
}

/** In a room. Where it hides the addresses, the nick decides, but only while nobody else can have it. */
function isFromOwnDevice(message: XmlElement, meBare: BareJid): boolean {
  const { contacts } = useSession.getState();
  const { from = '' } = message.attrs;
  const sender = readerInRoom(message);
  if (sender) return sender === meBare;
  const hasOwnNick = findContact(contacts, from)?.mucNick === jidResource(from);
  return hasOwnNick && !isRepeated(message);
}

/** Nothing in a marker is sealed, so only the room's own word counts. */
function readerInRoom(message: XmlElement): BareJid | null {
  const { from = '' } = message.attrs;
  const { resolveMucOccupantJid } = useSession.getState();
  return isRepeated(message)
    ? nameInArchive(message)
    : resolveMucOccupantJid(bareJid(from), jidResource(from));
}

/** Archived own messages up to this time are shown as read. */
function notePeerRead(peer: BareJid, id: string): void {
  const message = useSession.getState().findMessage(peer, id);
  if (message?.mine) useChatPrefs.getState().setReadState(peer, { peerReadUpToTs: message.ts });
}

function readMarks(stored: unknown): Readonly<Record<string, Mark>> {
  const marks = Object.entries(isRecord(stored) ? stored : {}).flatMap(([chat, mark]) => {
    if (!isRecord(mark) || typeof mark.id !== 'string') return [];
    const { group, missedCall } = isRecord(mark.options) ? mark.options : {};
    const options = {
      group: group === true,
      missedCall: typeof missedCall === 'string' ? missedCall : undefined,
    };
    return [[chat, { id: mark.id, options, isSent: false }] as const];
  });
  return Object.fromEntries(marks);
}

/** true once the server has it, or never will. */
async function sendQuietly(stanza: XmlElement, failure: string): Promise<boolean> {
  const client = getXmpp();
  if (!client) return false;
  const isTaken = client.isTaken(stanza);
  try {
    await client.send(stanza);
    return await isTaken;
  } catch (error) {
    appLog.warn('msg', failure, error);
    return error instanceof StanzaTooLong;
  }
}
