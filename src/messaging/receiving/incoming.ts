import { isViewed, onIncomingMessage } from '../../alerts/incoming-message';
import { currentAccount } from '../../chats/account';
import { findContact, isRoom } from '../../chats/contact-list';
import { forgotten } from '../../chats/forgotten';
import { isInRoom } from '../../chats/live-rooms';
import { idInArchive } from '../../chats/message-ids';
import { readableText } from '../../chats/readable-text';
import { serverNow } from '../../chats/server-clock';
import { NS, type XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { mayHearOfUser } from '../../chats/unanswered';
import { isUnconfirmed } from '../../chats/unconfirmed';
import { type BareJid, bareJid, jidLocal } from '../../common/jid';
import { createQueues } from '../../common/queues';
import { cutText } from '../../common/text';
import { appLog } from '../../platform/log';
import { unwrapCarbon } from '../../session/carbons';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import { lossesUnderWay } from '../../signals/routes';
import { loadChatHistory } from '../archive/history';
import { timeAtEnd } from '../archive/message-times';
import {
  freezeSyncPoint,
  hasWholePast,
  isCaughtUp,
  newsBeginAt,
  noteLiveMessage,
  whenCaughtUp,
} from '../archive/sync-point';
import { isRecoverable, requestMessageRecovery } from '../recovery/ask';
import { asDirectMessage } from '../rooms/private-message';
import { isEntered } from '../rooms/standing';
import { noteChatState } from '../sending/chat-states';
import { textOutbox } from '../sending/outbox';
import { noteRefusal } from '../sending/refusals';
import { takeChange } from './changes';
import { applyPendingDisplayedSync } from './displayed-sync';
import { findKnown, parsedCopy, withOwnNames } from './known-message';
import { type ParsedMessage, parseChatMessageEl } from './parse';
import { tellRead } from './read-here';
import { handleReceiptsMarkers, sendReceipt } from './receipts';
import { elText, getDelayStamp, parseRetract } from './stanza-readers';
import { addWithinReason } from './strangers';
import { isWithoutKeys, joinsEarlier } from './unopened';

/** A room repeats its past to whoever joins; what is older than this counts as that. */
const ROOM_ARCHIVE_DELAY_MS = 10_000;
/** Many servers stamp messages with whole seconds. */
const STAMP_PRECISION_MS = 1000;
const EXCERPT_LENGTH = 200;

/** A message stanza as it came, out of its carbon. */
interface Arrival {
  message: XmlElement;
  me: BareJid;
  isGroup: boolean;
  /** Sent from another device of the account. */
  isSentElsewhere: boolean;
  /** The person or the room. */
  peer: BareJid;
  /** When the server or the room got it, if it was kept for this device. */
  keptSince: number | undefined;
  /** An own text to the same person was on its way. */
  hasCrossed: boolean;
  guard: SessionGuard;
}

const takingIn = createQueues();

/** Ends when all messages that have arrived until now are in the store. */
export const messagesTakenIn = takingIn.settled;

/** Message route: takes whatever no other feature has taken. */
export function takeChatMessage(stanza: XmlElement): boolean {
  handleChatMessage(stanza).catch((error) => {
    appLog.error('msg', 'handleChatMessage crashed', error);
  });
  return true;
}

/** Resolves when everything in the stanza has found its place. */
async function handleChatMessage(stanza: XmlElement): Promise<void> {
  const arrival = readArrival(stanza);
  if (!arrival) return;
  const { message, me, isGroup, peer, keptSince } = arrival;
  const { setRoomSubject } = useSession.getState();
  const subject = isGroup ? newSubject(message) : undefined;
  if (message.attrs.type === 'error') {
    noteRefusal(message);
  } else if (subject) {
    setRoomSubject(peer, elText(subject));
  } else if (parseRetract(message)) {
    appLog.warn('msg', 'unauthenticated retraction rejected', { peer });
  } else {
    noteChatState(message, me);
    // What the server has kept for this device stands in the archive too, in the right order.
    const wasKept = !isGroup && keptSince !== undefined;
    if (wasKept) await whenCaughtUp();
    // Opened side by side, but taken in one after the other: an edit must find its message.
    const parsing = parse(arrival);
    await takingIn.run(peer, async () => takeIn(arrival, await parsing));
  }
}

/** null for a forged carbon, for what belongs into no chat, and before there is an account. */
function readArrival(stanza: XmlElement): Arrival | null {
  const { jid: me } = currentAccount();
  const isCarbon = stanza.getChild('received', NS.CARBONS) ?? stanza.getChild('sent', NS.CARBONS);
  const carbon = isCarbon ? unwrapCarbon(stanza, me) : null;
  const message = isCarbon && !carbon ? null : asDirectMessage(carbon?.message ?? stanza);
  if (!message) return null;
  const { from, to, id, type = 'normal' } = message.attrs;
  if (!['chat', 'normal', 'groupchat', 'error'].includes(type)) return null;
  if (!me) {
    appLog.warn('msg', 'drop message - no local jid yet', { from, id });
    return null;
  }
  const isGroup = type === 'groupchat';
  const isSentElsewhere = carbon?.direction === 'sent';
  const sender = bareJid(from || me);
  const isMine = !isGroup && (isSentElsewhere || sender === me);
  const peer = isMine ? bareJid(to || me) : sender;
  // Anybody else who talks like a room would turn their chat into one, with a family of their own.
  // The last words from a room that the user has just deleted must not bring it back either.
  if (isGroup && !isEntered(peer)) return null;
  const keptSince = readKeptSince(message, me);
  const hasCrossed = isOwnOnItsWay(peer);
  const origin = { isGroup, isSentElsewhere, peer, keptSince, hasCrossed };
  return { message, me, ...origin, guard: sessionGuard() };
}

function isOwnOnItsWay(peer: BareJid): boolean {
  const last = useSession.getState().messagesWith(peer).at(-1);
  return last?.mine === true && last.receipt !== 'failed' && isUnconfirmed(last.id);
}

function readKeptSince(message: XmlElement, me: string): number | undefined {
  const stamp = getDelayStamp(message, me);
  if (stamp === undefined || message.attrs.type === 'groupchat') return stamp;
  // Servers let senders write such stamps in their name.
  return !hasWholePast() && stamp + STAMP_PRECISION_MS > newsBeginAt() ? stamp : undefined;
}

/** Rooms let only some change the subject, but everybody write a subject beside something else. */
function newSubject(message: XmlElement): XmlElement | undefined {
  const isBeside = message.getChild('body') ?? message.getChild('thread');
  return isBeside ? undefined : message.getChild('subject');
}

/** A second copy is not opened: its key may be spent, and the first one counts anyway. */
async function parse(arrival: Arrival): Promise<ParsedMessage | null> {
  const { message, me, isGroup, isSentElsewhere, peer, keptSince } = arrival;
  const known = findKnown(peer, message, me);
  if (known) return parsedCopy(message, known);
  if (lossesUnderWay.size > 0) await Promise.all(lossesUnderWay);
  return parseChatMessageEl(message, {
    meBare: me,
    forceMine: isSentElsewhere,
    archiveTs: keptSince,
    isTimeClaimed: !isGroup,
    mucNick: isGroup ? findContact(useSession.getState().contacts, peer)?.mucNick : undefined,
  });
}

async function takeIn(arrival: Arrival, parsed: ParsedMessage | null): Promise<void> {
  const { message, me, isGroup, isSentElsewhere, peer, guard } = arrival;
  // Whatever changes an earlier message needs that message.
  if (!parsed || parsed.change) await loadChatHistory(peer);
  if (!guard.sameAccount()) {
    appLog.info('msg', 'receive cancelled after account change');
  } else if (handleReceiptsMarkers(message, { carbonSent: isSentElsewhere, meBare: me })) {
    // Nothing else was in it.
  } else if (parsed?.change?.kind === 'edit' && !isGroup && !isCaughtUp()) {
    // Older edits are still being fetched, and would come after it.
    void whenCaughtUp().then(() => guard.sameAccount() && takeChange(peer, parsed));
  } else if (parsed?.change) {
    takeChange(peer, parsed, isGroup ? heardBefore(peer) : 0);
  } else if (parsed) {
    await takeMessage(arrival, parsed);
  }
}

/** What comes before entering was missed: the room had it after the last message that is here. */
function heardBefore(room: BareJid): number {
  if (isInRoom(room)) return 0;
  const list = useSession.getState().messagesWith(room);
  return list.findLast((message) => idInArchive(message, room))?.ts ?? 0;
}

async function takeMessage(arrival: Arrival, parsed: ParsedMessage): Promise<void> {
  const { message, isGroup, peer, keptSince, guard } = arrival;
  // Others on that line may have got lost, and the room's archive has them all.
  if (isGroup && !guard.current()) return;
  // It may have been written while this one was opened.
  const hasCrossed = arrival.hasCrossed || isOwnOnItsWay(peer);
  const [named = parsed.msg] = withOwnNames(peer, [parsed.msg]);
  const msg = withExcerpt(peer, { ...named, ts: timeAtEnd(peer, keptSince) });
  const { id, mine, omemoError, lock } = msg;
  // A room repeats its past to whoever enters, also what the user has deleted here.
  if (isGroup && keptSince !== undefined && forgotten().has(peer, msg)) return;
  if (isGroup) ensureRoomEntry(peer);
  const inserted = !joinsEarlier(peer, msg) && addWithinReason(peer, msg);
  if (isGroup && mine) noteRoomHas(id);
  appLog.info('msg', 'recv', { id, peer, mine, kind: msg.mediaKind, omemoError, inserted });
  if (!isGroup) {
    if (isWithoutKeys(msg)) freezeSyncPoint();
    else if (guard.current()) noteLiveMessage(message, msg.ts, hasCrossed);
  }
  // A newcomer too many must not hear that it has arrived.
  if (!findContact(useSession.getState().contacts, peer)) return;

  const isPast = keptSince !== undefined && serverNow() - keptSince > ROOM_ARCHIVE_DELAY_MS;
  const fromArchive = isPast || lock === 'earlier';
  const { hasWaited } = parsed;
  await onIncomingMessage({ peerJid: peer, message: msg, fromArchive, inserted, hasWaited });
  if (!guard.sameAccount()) return;
  // What was missed comes before the account is back in the room, which then repeats the newest.
  const isHeard = !isGroup || isInRoom(peer);
  if (fromArchive && isHeard) applyPendingDisplayedSync();
  if (mine) return;

  if (isRecoverable(msg) && mayHearOfUser(peer)) void requestMessageRecovery(peer, id);
  if (parsed.wantsReceipt && parsed.stanzaId && !isGroup) {
    void sendReceipt(peer, parsed.stanzaId);
  }
  if (parsed.stanzaId && isHeard && isViewed(peer)) void tellRead(peer);
}

/** An own message stands in the room, whatever became of the line on which it was sent. */
function noteRoomHas(id: string): void {
  const { findOwnMessage, patchOwnMessage } = useSession.getState();
  const receipt = findOwnMessage(id)?.receipt;
  textOutbox().noteArrived(id);
  if (receipt !== 'sending' && receipt !== 'failed') return;
  patchOwnMessage(id, { receipt: undefined, encrypted: true, sendError: undefined });
}

/** What a reply answers, for as long as this device knows it. */
function withExcerpt(peer: BareJid, message: ChatMessage): ChatMessage {
  const { replyToId, replyToBody, replyToFrom } = message;
  const answered =
    replyToId && !replyToBody ? useSession.getState().findMessage(peer, replyToId) : undefined;
  if (!answered) return message;
  return {
    ...message,
    replyToBody: cutText(readableText(answered), EXCERPT_LENGTH),
    replyToFrom: replyToFrom ?? answered.from,
  };
}

function ensureRoomEntry(room: BareJid): void {
  const { contacts, setContacts } = useSession.getState();
  const contact = findContact(contacts, room);
  if (isRoom(contact)) return;
  setContacts([{ ...contact, jid: room, name: contact?.name ?? jidLocal(room), kind: 'group' }]);
}
