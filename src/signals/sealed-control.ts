import { currentAccount } from '../chats/account';
import { findContact, isRoom } from '../chats/contact-list';
import { isCabinJid } from '../chats/conversation';
import { liveRoom, useLive } from '../chats/live-rooms';
import { serverNow } from '../chats/server-clock';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import type { Contact } from '../chats/types';
import { type BareJid, bareJid, jidResource } from '../common/jid';
import { isRecord } from '../common/record';
import {
  type DecryptOptions,
  hasBoundedPayload,
  isFresh,
  isJid,
  isNonce,
  isTooLarge,
  isTooLongToSend,
  type MessageEncryption,
  onlyEncrypted,
} from '../omemo/message-encryption';
import { isApprovedRoomRecipient } from '../omemo/room-recipients';
import { Failure } from '../platform/failure';
import { sessionGuard } from '../session/guard';
import { senderInRoom } from '../session/room-sender';
import { getLocalJid, getXmpp } from '../session/runtime';
import { type ControlKind, isChildOfKind, isControlKind } from './kinds';
import { createReplayGuard } from './replay-guard';
import { buildSignalTree, type SignalTree, serializeSignalTree } from './signal-tree';

export const CONTROL_NS = 'urn:orvanta:control:encrypted:1';

const MAX_JID_LENGTH = 3071;
/** How long a room may take to let the account back in. What is sealed stays valid for longer. */
const REENTRY_LIMIT_MS = 60_000;
/** Strangers in a room could send any number. */
const MAX_WAITING = 64;

type ControlType = 'chat' | 'groupchat';

/** Of what waits before it leaves. */
interface SealOptions {
  /** When the user did it, if not just now. */
  issuedAt?: number;
  /** The stable id under which it will travel. */
  messageId?: string;
}

/** What is sealed: the payload, bound to its sender, its road, its time and one single use. */
interface SealedControlEnvelope {
  v: 1;
  kind: ControlKind;
  sender: string;
  senderRoute: string;
  recipient: string;
  to: string;
  type: ControlType;
  issuedAt: number;
  nonce: string;
  child: SignalTree;
}

/** Payloads that steer calls, rooms and devices: they travel sealed in a chat message or not at all. */
export function createSealedControls(encryption: MessageEncryption, now = serverNow) {
  /** Who has sealed each, and when, in the server's time. */
  const authenticated = new WeakMap<XmlElement, { sender: BareJid; issuedAt: number }>();
  const replays = createReplayGuard(now);

  /** The children for a message of this type to this address. */
  async function sealControl(
    kind: ControlKind,
    to: string,
    type: ControlType,
    child: XmlElement,
    { issuedAt = now(), messageId }: SealOptions = {},
  ): Promise<XmlElement[]> {
    const guard = sessionGuard();
    const ownJid = getLocalJid();
    const tree = serializeSignalTree(child);
    if (!ownJid || !getXmpp() || !isControlJid(to) || !isChildOfKind(tree, kind)) {
      throw new Failure('control_impossible');
    }
    const room = findRoom(to);
    if (type === 'groupchat' && (!room || to !== room.jid)) {
      throw new Failure('cabin_unknown');
    }
    const senderRoute = room ? ownRoomRoute(room) : kind === 'call' ? ownJid : bareJid(ownJid);
    if (!senderRoute) throw new Failure('cabin_not_entered');
    const recipient = type === 'groupchat' ? to : resolveControlSender(to);
    if (!recipient || !isControlJid(recipient)) {
      throw new Failure('recipient_unknown');
    }
    const members = type === 'groupchat' && room ? knownMembers(room) : undefined;

    const envelope: SealedControlEnvelope = {
      v: 1,
      kind,
      sender: bareJid(ownJid),
      senderRoute,
      recipient,
      to,
      type,
      issuedAt,
      nonce: crypto.randomUUID(),
      child: tree,
    };
    const text = JSON.stringify(envelope);
    if (isTooLongToSend(text)) throw new Failure('control_too_long');
    const sealed = await encryption.encryptMessage(recipient, text, { members, messageId });
    if (!guard.current()) throw new Failure('session_changed');
    const encrypted = onlyEncrypted(sealed);
    if (!encrypted) throw new Failure('control_not_sealed');
    return [encrypted, xml('control', { xmlns: CONTROL_NS, kind })];
  }

  /**
   * The message as it was sealed; null for the own echo in a room. Fails on every mismatch. Of what
   * the own devices send, only reactions are for this one as well.
   */
  async function openControl(
    message: XmlElement,
    options?: DecryptOptions,
  ): Promise<XmlElement | null> {
    const guard = sessionGuard();
    await whenSenderIsKnown(message);
    const { context, encrypted } = readContext(message);
    const { from, type, kind, sender, ownJid, room } = context;
    const isReaction = kind === 'reactions';
    const isOwn = from === ownRoomRoute(room) && sender === bareJid(ownJid);
    if (type === 'groupchat' && isOwn && !isReaction) return null;
    // Encryption knows people, not the nicks under which a room passes private messages on.
    const isPrivateInRoom = type === 'chat' && room !== undefined;
    const text = await encryption.decryptMessage(
      isPrivateInRoom ? xml('message', { type, from: sender, to: ownJid }, encrypted) : message,
      options,
    );
    const isWanted = isReaction ? guard.sameAccount() : guard.current();
    if (!isWanted || !text || isTooLarge(text)) {
      throw new Error('Control authentication failed');
    }
    const envelope: unknown = JSON.parse(text);
    if (!isMeantFor(context, envelope) || !isInTime(context, envelope.issuedAt, now())) {
      throw new Error('Control context does not match');
    }
    const child = buildSignalTree(envelope.child);
    if (!isChildOfKind(envelope.child, kind) || carriesPlainControl(message)) {
      throw new Error('Control kind does not match');
    }
    replays.belongsTo(bareJid(ownJid));
    // The archive tells reactions again and again, and only the newest of each person counts.
    const isRepeated = () =>
      replays.has(sender, envelope.nonce) || !replays.accept(sender, envelope.nonce);
    if (!isReaction && isRepeated()) {
      throw new Error('Control replay rejected');
    }
    const route = kind === 'call' && !room ? envelope.senderRoute : from;
    const opened = xml('message', { ...message.attrs, from: route }, child);
    authenticated.set(opened, { sender: bareJid(sender), issuedAt: envelope.issuedAt });
    return opened;
  }

  return {
    sealControl,
    openControl,
    /** True only for the very element that `openControl` gave. */
    isAuthenticatedControl: (message: XmlElement): boolean => authenticated.has(message),
    /** Who has sealed it, and when; of nothing that wasn't opened here. */
    controlOrigin: (message: XmlElement) => authenticated.get(message),
    /** How long ago it was sealed, in milliseconds; of nothing that wasn't opened here. */
    controlAge(message: XmlElement): number | undefined {
      const sealed = authenticated.get(message);
      return sealed && now() - sealed.issuedAt;
    },
  };
}

/** How a sealed control has come; what is sealed in it must say the same. */
interface ControlContext {
  ownJid: string;
  from: string;
  type: ControlType;
  kind: ControlKind;
  /** The person behind `from`. */
  sender: string;
  /** The account that it was sealed for: also somebody else's, when an own device has sent it. */
  recipient: string;
  room: Contact | undefined;
}

function readContext(message: XmlElement): { context: ControlContext; encrypted: XmlElement } {
  const ownJid = getLocalJid();
  const { from, type } = message.attrs;
  const kind = message.getChild('control', CONTROL_NS)?.attrs.kind;
  const encrypted = message.getChild('encrypted', NS.OMEMO);
  if (
    !ownJid ||
    !getXmpp() ||
    !isControlJid(from) ||
    (type !== 'chat' && type !== 'groupchat') ||
    !isControlKind(kind) ||
    !encrypted ||
    !hasBoundedPayload(encrypted)
  ) {
    throw new Error('Invalid encrypted control');
  }
  const room = findRoom(from);
  if (type === 'groupchat' && !room) throw new Error('Unknown control room');
  const sender = kind === 'reactions' ? writerOf(message) : resolveControlSender(from);
  if (!sender) throw new Error('Unknown control identity');
  const isSentElsewhere = kind === 'reactions' && !room && sender === bareJid(ownJid);
  const recipient = bareJid(isSentElsewhere ? (message.attrs.to ?? '') : ownJid);
  return { context: { ownJid, from, type, kind, sender, recipient, room }, encrypted };
}

let waitingCount = 0;

/**
 * After a break a room passes messages on before it has told who is in it, and no archive keeps these
 * controls. Its first answer may be about the own account alone.
 */
function whenSenderIsKnown(message: XmlElement): Promise<void> {
  const { from = '', type } = message.attrs;
  const isReaction = message.getChild('control', CONTROL_NS)?.attrs.kind === 'reactions';
  const isKnown = () =>
    type !== 'groupchat' || isReaction || !findRoom(from) || resolveControlSender(from) !== null;
  if (isKnown() || waitingCount >= MAX_WAITING) return Promise.resolve();
  waitingCount += 1;
  return new Promise((resolve) => {
    const end = () => {
      waitingCount -= 1;
      clearTimeout(timer);
      for (const stop of stops) stop();
      resolve();
    };
    const timer = setTimeout(end, REENTRY_LIMIT_MS);
    const look = () => {
      if (isKnown()) end();
    };
    const stops = [useSession.subscribe(look), useLive.subscribe(look)];
  });
}

function isMeantFor(context: ControlContext, envelope: unknown): envelope is SealedControlEnvelope {
  const { from, type, kind, sender, recipient, room } = context;
  return (
    isRecord(envelope) &&
    envelope.v === 1 &&
    envelope.kind === kind &&
    envelope.type === type &&
    envelope.sender === sender &&
    envelope.recipient === (type === 'groupchat' ? bareJid(from) : recipient) &&
    isNonce(envelope.nonce) &&
    isAddressedTo(context, envelope.to) &&
    (room || kind !== 'call'
      ? envelope.senderRoute === (room ? from : sender)
      : isControlJid(envelope.senderRoute) && bareJid(envelope.senderRoute) === sender)
  );
}

/**
 * Whoever comes back is told of reactions and calls, however old. Those calls no longer ring, but
 * were missed.
 */
function isInTime({ kind, type }: ControlContext, issuedAt: unknown, now: number): boolean {
  const isPast = typeof issuedAt === 'number' && issuedAt > 0 && issuedAt < now;
  const isKept = kind === 'reactions' || (kind === 'call' && type === 'chat');
  return isFresh(issuedAt, now) || (isPast && isKept);
}

function isAddressedTo({ recipient, from, type, room }: ControlContext, to: unknown): boolean {
  if (type === 'groupchat') return to === bareJid(from);
  if (room) return to === ownRoomRoute(room);
  return isControlJid(to) && bareJid(to) === recipient;
}

/** The person behind an address; in a room only somebody whom the user lets read it. */
export function resolveControlSender(jid: string): BareJid | null {
  const room = findRoom(jid);
  if (!room) return bareJid(jid);
  const person = useSession.getState().resolveMucOccupantJid(room.jid, jidResource(jid));
  const { jid: account } = currentAccount();
  return person && isApprovedRoomRecipient(account, room.jid, person) ? person : null;
}

/** Whoever writes in a room also reacts there, whether or not the user lets them read. */
function writerOf(message: XmlElement): BareJid | null {
  const { from = '', type } = message.attrs;
  if (type !== 'groupchat') return resolveControlSender(from);
  return senderInRoom(message, useSession.getState().resolveMucOccupantJid);
}

function knownMembers(room: Contact): string[] {
  const { getMucMemberBareJids, resolveMucOccupantJid } = useSession.getState();
  const isCabin = isCabinJid(room.jid);
  const nicks = [...liveRoom(room.jid).occupants.keys()];
  const others = nicks.filter((nick) => nick !== room.mucNick);
  if (others.some((nick) => !resolveMucOccupantJid(room.jid, nick))) {
    throw new Failure('members_unknown', isCabin ? 'каюты' : 'чата');
  }
  const members = getMucMemberBareJids(room.jid);
  if (members.length === 0) {
    throw new Failure('members_unapproved', isCabin ? 'каюте' : 'чате');
  }
  return members;
}

export function findRoom(jid: string): Contact | undefined {
  const contact = findContact(useSession.getState().contacts, jid);
  return isRoom(contact) ? contact : undefined;
}

export function ownRoomRoute(room: Contact | undefined): string | null {
  return room?.mucNick ? `${room.jid}/${room.mucNick}` : null;
}

/** A plain child beside the sealed one would be taken for authentic by a careless reader. */
function carriesPlainControl(message: XmlElement): boolean {
  return message
    .getChildElements()
    .map((child) => child.getName())
    .some((name) => name === 'music' || name === 'mute-request' || name.startsWith('geo-'));
}

function isControlJid(jid: unknown): jid is string {
  return isJid(jid, MAX_JID_LENGTH);
}
