import { isNativeAndroid } from '../bridge/mobile';
import { currentAccount, perAccount } from '../chats/account';
import { useReadingPlace } from '../chats/reading-place';
import { useSession } from '../chats/store';
import type { ChatMessage } from '../chats/types';
import { type BareJid, bareJid } from '../common/jid';
import { appInBackground } from '../platform/app-cover';
import { drawAttention } from './attention';

/** One message that has just been taken in, or tried to. */
export interface IncomingAlert {
  /** The person or the room. */
  peerJid: string;
  message: ChatMessage;
  /** It was said while this device was away, and may have been read on another one. */
  fromArchive: boolean;
  /** false: the message was there already. */
  inserted: boolean;
  /** An own message has waited on another device. */
  hasWaited?: boolean;
}

/** Texts cross on their way: what came so shortly before an answer may not have been seen by then. */
const CROSSING_MS = 5000;

/** Chats with missed messages of which the user hasn't heard yet. */
const missed = perAccount(() => new Set<BareJid>());
/** Messages of which a phone has still to say whether they are being seen. */
const undecided = perAccount(() => new Set<Promise<void>>());

/** Decides what the user notices of a message. Only a phone is asked before, so only there it takes a moment. */
export async function onIncomingMessage(alert: IncomingAlert): Promise<void> {
  const { message, inserted } = alert;
  if (!inserted) return;
  const peer = bareJid(alert.peerJid);
  if (message.mine) return noteAnswered(peer, alert);
  const { markRead, unreadWith } = useSession.getState();
  const isUnread = () => unreadWith(peer).some(({ id }) => id === message.id);
  // It may have been read on another device.
  if (!isUnread()) return;
  if (!isViewed(peer)) return tell(peer, alert);
  if (!isNativeAndroid()) return markRead(peer);
  const { isCurrent } = currentAccount();
  // The page of a phone may lie under the lock screen, or a call, without knowing it.
  const decided = appInBackground().then((isHidden) => {
    if (!isCurrent()) return;
    if (!isHidden) markRead(peer);
    // What came after it may be an answer that the user has written elsewhere.
    else if (isUnread()) tell(peer, alert);
  });
  const waiting = undecided().add(decided);
  await decided;
  waiting.delete(decided);
}

/** Whoever writes on another device has read what came before that, unless it had no line. */
function noteAnswered(peer: BareJid, { message, hasWaited }: IncomingAlert): void {
  const { messagesWith, markReadUpTo } = useSession.getState();
  const seen = messagesWith(peer).findLast(({ ts }) => ts < message.ts - CROSSING_MS);
  // If it was seen all the same, that device tells so by itself.
  if (seen && !hasWaited) markReadUpTo(peer, seen.id);
}

function tell(peer: BareJid, { message, fromArchive }: IncomingAlert): void {
  if (fromArchive) missed().add(peer);
  else drawAttention(peer, message);
}

/** Tells of what was missed, as soon as it is known what the other devices have shown of it. */
export function announceMissed(): void {
  if (undecided().size > 0) {
    void Promise.all(undecided()).then(announceMissed);
    return;
  }
  const chats = [...missed()];
  missed().clear();
  for (const peer of chats) {
    const newest = useSession.getState().unreadWith(peer).at(-1);
    if (newest) drawAttention(peer, newest, { isMissed: true });
  }
}

/** Whether the user has the end of this chat before them, and so whatever arrives. */
export function isViewed(peer: BareJid): boolean {
  const isOpen = useSession.getState().activeJid === peer;
  return isOpen && document.hasFocus() && useReadingPlace.getState().seesNewest;
}
