import { perAccount } from '../../chats/account';
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact, isRoom } from '../../chats/contact-list';
import { forgotten } from '../../chats/forgotten';
import { isInRoom } from '../../chats/live-rooms';
import { idInArchive } from '../../chats/message-ids';
import { serverNow } from '../../chats/server-clock';
import type { XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { appLog } from '../../platform/log';
import type { SessionGuard } from '../../session/guard';
import { queryArchive } from '../archive/archive-query';
import { loadChatHistory } from '../archive/history';
import { applyPendingDisplayedSync } from '../receiving/displayed-sync';
import { messagesTakenIn, takeChatMessage } from '../receiving/incoming';
import { stanzaIdsOf } from '../receiving/stanza-readers';
import { enteredRooms } from './entered';

const PAGE_SIZE = 60;
const LONGEST_ABSENCE_MS = 14 * 24 * 60 * 60_000;
/** A message may have come later than it was said, and what follows it then too. */
const LONGEST_WAY_MS = 60_000;

/** What was fetched before entering, by room: the ids in its archive. */
const fetched = perAccount(() => new Map<string, Set<string>>());

/**
 * Takes in what was said in a room while the account was away, because the room itself repeats only
 * its last few messages. Comes before entering: so the newest message of the chat always marks up to
 * where nothing is missing, also when the line breaks on the way. Never fails.
 */
export async function takeMissed(room: BareJid, guard: SessionGuard): Promise<void> {
  try {
    await loadChatHistory(room);
    const { id, ts } = newestArchived(room) ?? { ts: startOf(room) };
    let after = id;
    let hasMore = ts > 0;
    const ids = new Set<string>();
    fetched().set(room, ids);
    const visited = new Set<string>();
    while (hasMore) {
      const page = await queryArchive({ room, max: PAGE_SIZE, after, start: ts, visited }, guard);
      for (const { archiveId, message } of page.items) {
        ids.add(archiveId);
        takeChatMessage(message);
      }
      await messagesTakenIn();
      after = page.last;
      hasMore = !page.isComplete && after !== undefined && page.items.length > 0;
    }
    // Another device may have shown them already.
    applyPendingDisplayedSync();
  } catch (error) {
    appLog.warn('mam', 'missed room messages not fetched', { room, error });
  }
}

/**
 * Message route: a room may take the account for still being there and go on sending, but whatever
 * it said since the line broke is missing before that. All of it comes in order with the entering.
 */
export function takeBeforeEntering({ attrs }: XmlElement): boolean {
  const contact = findContact(useSession.getState().contacts, attrs.from ?? '');
  return (
    attrs.type === 'groupchat' && contact !== undefined && isRoom(contact) && !isInRoom(contact.jid)
  );
}

/**
 * Message route: a room repeats its last messages to whoever enters, and need not say who wrote them.
 * Edits and deletions among them were fetched before that. They stand in no list, so here they would
 * look like new messages that don't open while their author is away. So would the user's own ones that are
 * locked.
 */
export function takeRepeatedChange(message: XmlElement): boolean {
  const room = bareJid(message.attrs.from ?? '');
  const id = idInArchive({ stanzaIds: stanzaIdsOf(message) }, room);
  if (!id) return false;
  const known = useSession.getState().findMessage(room, id);
  if (known) return known.mine && known.omemoError === true;
  return fetched().get(room)?.has(id) === true;
}

/** From when on something may be missing in a chat without messages; 0 where the room tells enough. */
function startOf(room: BareJid): number {
  const since = enteredRooms().since(room);
  const { readUpToTs = 0 } = useChatPrefs.getState().get(room);
  const start = Math.max(since ?? 0, readUpToTs - LONGEST_WAY_MS, serverNow() - LONGEST_ABSENCE_MS);
  return Math.max(forgotten().upTo(room), since === undefined ? 0 : start);
}

function newestArchived(room: BareJid): { id?: string; ts: number } | undefined {
  const list = useSession.getState().messagesWith(room);
  const newest = list.findLast((message) => idInArchive(message, room));
  return newest && { id: idInArchive(newest, room), ts: newest.ts };
}
