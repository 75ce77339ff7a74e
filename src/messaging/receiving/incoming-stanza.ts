import { hasRecoveryStanzaId } from '../../chats/hidden-bodies';
import { originIdOf } from '../../chats/message-ids';
import type { XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid, jidDomain, jidResource } from '../../common/jid';
import { encryptedElement, isOmemoMessage } from '../../omemo/recognise';
import { appLog } from '../../platform/log';
import {
  isRepeated,
  nameInArchive,
  senderInRoom,
  writerInArchive,
} from '../../session/room-sender';
import { CABIN_WATCH_NS, CONTROL_NS } from '../../signals/kinds';
import { mucServiceHost } from '../rooms/address';
import { elText } from './stanza-readers';

export const TRANSFER_NS = 'urn:orvanta:history-transfer:0';

/** Who sent a message stanza to whom, and how. */
export interface IncomingStanza {
  stanza: XmlElement;
  me: BareJid;
  isGroup: boolean;
  /** The sender; in a group the room. */
  from: BareJid;
  to: BareJid;
  /** The sender's nick in a room. */
  nick: string | undefined;
  isMine: boolean;
  /** The person behind the stanza, where the room tells it. */
  author: BareJid | null;
  isOmemo: boolean;
  /** Plain text beside or instead of an encrypted one. */
  plainBody: string;
  /** Carries no text of the user, so nobody misses it when it does not open. */
  isSilent: boolean;
}

export type StanzaContent = 'message' | 'control' | 'nothing';

/** What kind of stanza this is, before anything in it is opened. */
export function contentOf(stanza: XmlElement): StanzaContent {
  const type = stanza.attrs.type ?? 'normal';
  if (!['chat', 'normal', 'groupchat'].includes(type)) return 'nothing';
  if (stanza.getChild('transfer', TRANSFER_NS)) return 'nothing';
  if (stanza.getChild('watch', CABIN_WATCH_NS)) return 'nothing';
  if (stanza.getChild('control', CONTROL_NS)) return 'control';
  if (!isOmemoMessage(stanza) && stanza.getChild('room-invite')?.attrs.room) {
    appLog.warn('room', 'unencrypted room invitation rejected', { from: stanza.attrs.from });
    return 'nothing';
  }
  return elText(stanza.getChild('body')) || isOmemoMessage(stanza) ? 'message' : 'nothing';
}

export function readIncomingStanza(
  stanza: XmlElement,
  me: BareJid,
  options: { forceMine?: boolean; mucNick?: string },
): IncomingStanza {
  const isGroup = stanza.attrs.type === 'groupchat';
  const from = bareJid(stanza.attrs.from || me);
  const nick = isGroup ? jidResource(stanza.attrs.from ?? '') || undefined : undefined;
  const encrypted = encryptedElement(stanza);
  const hasOwnNick = nick !== undefined && nick === options.mucNick;
  // Nobody has proven who said it, and others may have had any nick in the meantime, also the own.
  const isDoubtful = isGroup && !encrypted && isRepeated(stanza);
  const writer = isDoubtful ? writerInArchive(stanza) : authorOf(stanza, me);
  const author = isGroup && !encrypted && !mayName(from, writer) ? null : writer;
  const isMine =
    options.forceMine === true ||
    // Anyone can take a nick that looks like one's own, so a known address decides alone.
    (isDoubtful ? hasOwnNick && author === me : author ? author === me : hasOwnNick);
  const ids = { id: stanza.attrs.id, originId: originIdOf(stanza), mucNick: nick };
  return {
    stanza,
    me,
    isGroup,
    from,
    to: bareJid(stanza.attrs.to || me),
    nick,
    isMine,
    author: isMine ? me : author,
    isOmemo: encrypted !== undefined,
    plainBody: elText(stanza.getChild('body')),
    isSilent:
      encrypted !== undefined && (hasRecoveryStanzaId(ids) || !encrypted.getChild('payload')),
  };
}

/**
 * The stanza as far as it says whose it is without having opened: while the user was away, somebody
 * else may have had the own nick.
 */
export function unopenedStanza(incoming: IncomingStanza): IncomingStanza {
  const { stanza, isGroup } = incoming;
  const isDoubtful = isGroup && isRepeated(stanza) && nameInArchive(stanza) === null;
  return isDoubtful ? { ...incoming, isMine: false, author: null } : incoming;
}

/** Whether the person behind a nick is still who it was before a wait. */
export function hasSameAuthor({ stanza, isMine, me, author }: IncomingStanza): boolean {
  return isMine || authorOf(stanza, me) === author;
}

/** Another server's room could put words into the mouth of anybody but its own people. */
function mayName(room: BareJid, person: BareJid | null): boolean {
  const host = jidDomain(room);
  return host === mucServiceHost() || host.endsWith(`.${jidDomain(person ?? '')}`);
}

function authorOf(stanza: XmlElement, me: BareJid): BareJid | null {
  const { type, from } = stanza.attrs;
  if (type !== 'groupchat') return bareJid(from || me);
  return senderInRoom(stanza, useSession.getState().resolveMucOccupantJid);
}
