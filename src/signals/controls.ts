import { serverNow } from '../chats/server-clock';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import type { Contact } from '../chats/types';
import { type BareJid, bareJid } from '../common/jid';
import type { DecryptOptions, MessageEncryption } from '../omemo/message-encryption';
import { canEncryptToDevice } from '../omemo/trust';
import { Failure } from '../platform/failure';
import { senderInRoom } from '../session/room-sender';
import { getLocalJid, getXmpp } from '../session/runtime';
import { createEnvelopes, type Envelope, hasBoundedPayload, isJid } from './envelopes';
import {
  CONTROL_NS,
  type ControlKind,
  changesMessages,
  isChildOfKind,
  isControlKind,
  opensDevice,
} from './kinds';
import { findRoom, ownRoomRoute, personBehind, readersOf, whenOccupantIsKnown } from './people';
import { buildElement, writeTree, type XmlTree } from './xml-tree';

export type ControlType = 'chat' | 'groupchat';

/** Of what waits before it leaves. */
interface SealOptions {
  /** When the user did it, if not just now. */
  issuedAt?: number;
  /** The stable id under which it will travel. */
  messageId?: string;
}

/** What was sealed, and what its seal proves. */
export interface OpenedControl {
  kind: ControlKind;
  /** Holds the sealed element and nothing else. */
  message: XmlElement;
  sender: BareJid;
  /** The one that has sealed it. */
  deviceId: number;
  /** In the server's time. */
  issuedAt: number;
  /** It was opened before, and may be over, though its time says something else. */
  isRepeated: boolean;
}

/** The keys stand in the order in which all clients write them. */
interface ControlEnvelope extends Envelope {
  kind: ControlKind;
  recipient: string;
  senderRoute: string;
  to: string;
  type: ControlType;
  child: XmlTree;
}

/** Elements that steer calls, rooms and devices: they travel sealed in a message or not at all. */
export function createSealedControls(encryption: MessageEncryption, now = serverNow) {
  const envelopes = createEnvelopes(encryption, now, {
    name: 'Control',
    tooLong: 'control_too_long',
    notSealed: 'control_not_sealed',
  });

  return {
    /** The children for a message of this type to this address. */
    async sealControl(
      kind: ControlKind,
      to: string,
      type: ControlType,
      child: XmlElement,
      { issuedAt = now(), messageId }: SealOptions = {},
    ): Promise<XmlElement[]> {
      const ownJid = getLocalJid();
      const tree = writeTree(child);
      if (!ownJid || !getXmpp() || !isJid(to) || !isChildOfKind(tree, kind)) {
        throw new Failure('control_impossible');
      }
      const room = findRoom(to);
      if (type === 'groupchat' && (!room || to !== room.jid)) {
        throw new Failure('cabin_unknown');
      }
      const senderRoute = room ? ownRoomRoute(room) : kind === 'call' ? ownJid : bareJid(ownJid);
      if (!senderRoute) throw new Failure('cabin_not_entered');
      const recipient = type === 'groupchat' ? to : personBehind(to);
      if (!recipient) throw new Failure('recipient_unknown');
      const members = type === 'groupchat' && room ? readersOf(room) : undefined;
      const envelope: ControlEnvelope = {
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
      const options = { members, messageId, isNews: isNews(kind, type) };
      const encrypted = await envelopes.seal(envelope, recipient, options);
      return [encrypted, xml('control', { xmlns: CONTROL_NS, kind })];
    },

    /**
     * null for the own echo in a room. Fails on every mismatch. Of what the own devices send, only
     * what changes messages is for this one as well.
     */
    async openControl(
      message: XmlElement,
      options?: DecryptOptions,
    ): Promise<OpenedControl | null> {
      if (message.attrs.type === 'groupchat' && !isLastingControl(message)) {
        await whenOccupantIsKnown(message.attrs.from ?? '');
      }
      const { road, encrypted } = readRoad(message);
      const { from, type, kind, sender, ownJid, room } = road;
      const isLasting = changesMessages(kind);
      const isOwn = from === ownRoomRoute(room) && sender === bareJid(ownJid);
      if (type === 'groupchat' && isOwn && !isLasting) return null;
      // Encryption knows people, not the nicks under which a room passes private messages on.
      const isPrivateInRoom = type === 'chat' && room !== undefined;
      const envelope = await envelopes.open({
        message: isPrivateInRoom
          ? xml('message', { type, from: sender, to: ownJid }, encrypted)
          : message,
        options: { ...options, isOfLostDevice: kind === 'devices' },
        sender,
        isMeant: (envelope) => isOfRoad(road, envelope),
        isNews: isNews(kind, type),
        mayRepeat: isLasting,
      });
      const child = buildElement(envelope.child);
      if (!isChildOfKind(envelope.child, kind)) throw new Error('Control kind does not match');
      const deviceId = Number(encrypted.getChild('header')?.attrs.sid);
      if (opensDevice(kind) && !canEncryptToDevice(sender, deviceId)) {
        throw new Error('Control of a refused device');
      }
      const { issuedAt, isRepeated, senderRoute, to } = envelope;
      // Some are between devices, and the server could name others.
      const devices = room ? { from } : { from: kind === 'call' ? senderRoute : from, to };
      const opened = xml('message', { ...message.attrs, ...devices }, child);
      return { kind, message: opened, sender, deviceId, issuedAt, isRepeated };
    },
  };
}

/** A call that doesn't ring any more was missed, and a device is lost for good. */
function isNews(kind: ControlKind, type: ControlType): boolean {
  return changesMessages(kind) || kind === 'devices' || (kind === 'call' && type === 'chat');
}

/** How a control has come; what is sealed in it must say the same. */
interface Road {
  ownJid: string;
  from: string;
  type: ControlType;
  kind: ControlKind;
  /** The person behind `from`. */
  sender: BareJid;
  /** The account that it was sealed for: also somebody else's, when an own device has sent it. */
  recipient: BareJid;
  room: Contact | undefined;
}

function readRoad(message: XmlElement): { road: Road; encrypted: XmlElement } {
  const ownJid = getLocalJid();
  const { from, type } = message.attrs;
  const kind = message.getChild('control', CONTROL_NS)?.attrs.kind;
  const encrypted = message.getChild('encrypted', NS.OMEMO);
  if (
    !ownJid ||
    !getXmpp() ||
    !isJid(from) ||
    (type !== 'chat' && type !== 'groupchat') ||
    !isControlKind(kind) ||
    !encrypted ||
    !hasBoundedPayload(encrypted)
  ) {
    throw new Error('Invalid encrypted control');
  }
  const room = findRoom(from);
  if (type === 'groupchat' && !room) throw new Error('Unknown control room');
  const sender = changesMessages(kind) ? writerOf(message) : personBehind(from);
  if (!sender) throw new Error('Unknown control identity');
  const isSentElsewhere = changesMessages(kind) && !room && sender === bareJid(ownJid);
  const account = bareJid(isSentElsewhere ? (message.attrs.to ?? '') : ownJid);
  const recipient = type === 'groupchat' ? bareJid(from) : account;
  return { road: { ownJid, from, type, kind, sender, recipient, room }, encrypted };
}

/** Whoever writes in a room also changes messages there, whether or not the user lets them read. */
function writerOf(message: XmlElement): BareJid | null {
  const { from = '', type } = message.attrs;
  if (type !== 'groupchat') return personBehind(from);
  return senderInRoom(message, useSession.getState().resolveMucOccupantJid);
}

function isOfRoad(road: Road, envelope: Envelope): envelope is ControlEnvelope {
  const { from, type, kind, sender, recipient, room } = road;
  const told = envelope as Partial<ControlEnvelope> & Envelope;
  return (
    told.kind === kind &&
    told.type === type &&
    told.recipient === recipient &&
    isAddressedTo(road, told.to) &&
    (room || kind !== 'call'
      ? told.senderRoute === (room ? from : sender)
      : isJid(told.senderRoute) && bareJid(told.senderRoute) === sender)
  );
}

function isAddressedTo({ recipient, type, room }: Road, to: unknown): boolean {
  if (type === 'groupchat') return to === recipient;
  if (room) return to === ownRoomRoute(room);
  return isJid(to) && bareJid(to) === recipient;
}

function isLastingControl(message: XmlElement): boolean {
  const kind = message.getChild('control', CONTROL_NS)?.attrs.kind;
  return isControlKind(kind) && changesMessages(kind);
}
