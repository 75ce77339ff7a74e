import { findContact, isRoom } from '../../chats/contact-list';
import { idInArchive } from '../../chats/message-ids';
import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { appCovered } from '../../platform/app-cover';
import { lockScreen } from '../../platform/lock-screen';
import { sessionGuard } from '../../session/guard';
import { chatsToTell, publishDisplayedSync } from './displayed-sync';
import { markChatDisplayed } from './receipts';

const WEEK_MS = 7 * 24 * 60 * 60_000;

/**
 * Tells the sender, or the room, and the account's other devices how far a chat was read here. Whoever
 * saw only a lock, of the message or of the phone, has read nothing. Of a glance only those devices
 * hear: they count as this one does.
 */
export async function tellRead(chat: BareJid, { isOnlyGlance = false } = {}): Promise<void> {
  const guard = sessionGuard();
  if ((await appCovered()) || (await lockScreen.isOver()) || !guard.sameAccount()) return;
  const { jid, contacts, messagesWith, unreadWith } = useSession.getState();
  if (!jid) return;
  const group = isRoom(findContact(contacts, chat));
  const [unread] = unreadWith(chat);
  const all = messagesWith(chat);
  const list = unread ? all.slice(0, all.lastIndexOf(unread)) : all;
  // In a room a mark speaks for one message, to a person for everything before it as well.
  const waiting = group ? -1 : list.findIndex(mayOpenSoon);
  const readable = waiting < 0 ? list : list.slice(0, waiting);
  const read = readable.filter(({ mine, omemoError }) => !mine && !omemoError);
  // Whoever has deleted a message has nothing left that a mark on it could speak of.
  const newest = read.findLast(({ callEvent, retracted }) => !callEvent && !retracted);
  // Only the own devices know the line about a missed call.
  const missedCall = read.at(-1)?.callEvent && read.at(-1)?.id;
  const archiveId = newest && idInArchive(newest, group ? chat : jid);
  // A room knows its messages by the ids that it gave them, a person by their own.
  const id = (group && archiveId) || newest?.id || missedCall;
  if (id && !isOnlyGlance) markChatDisplayed(chat, [id], { group, missedCall });
  if (archiveId) void publishDisplayedSync(chat, archiveId, { group });
}

/** Online step, once the chats are as the other devices know them: tells them what they missed. */
export function repeatReads(): void {
  for (const chat of chatsToTell()) void tellRead(chat, { isOnlyGlance: true });
}

/** What it waits for may never come, and later messages can't wait for that for ever. */
function mayOpenSoon({ mine, lock, ts }: ChatMessage): boolean {
  const isWaiting = lock === 'new_device' || lock === 'no_keys';
  return !mine && isWaiting && serverNow() - ts < WEEK_MS;
}
