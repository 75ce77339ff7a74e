import { findContact, isRoom } from '../../chats/contact-list';
import { idInArchive } from '../../chats/message-ids';
import type { XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { appLog } from '../../platform/log';
import type { SessionGuard } from '../../session/guard';
import { queryArchive } from '../archive-query';
import { applyPendingDisplayedSync } from '../displayed-sync';
import { readForgotten } from '../forgotten';
import { loadChatHistory } from '../history';
import { messagesTakenIn, takeChatMessage } from '../incoming';

const PAGE_SIZE = 60;

/**
 * Takes in what was said in a room while the account was away, because the room itself repeats only
 * its last few messages. Comes before entering: so the newest message of the chat always marks up to
 * where nothing is missing, also when the line breaks on the way. Never fails.
 */
export async function takeMissed(room: string, guard: SessionGuard): Promise<void> {
  try {
    await loadChatHistory(room);
    const { id, ts } = newestArchived(room) ?? { ts: readForgotten().upTo(room) };
    let after = id;
    let hasMore = ts > 0;
    while (hasMore) {
      const page = await queryArchive({ room, max: PAGE_SIZE, after, start: ts }, guard);
      for (const { message } of page.items) takeChatMessage(message);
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
  return attrs.type === 'groupchat' && isRoom(contact) && !contact?.mucJoined;
}

function newestArchived(room: string): { id?: string; ts: number } | undefined {
  const list = useSession.getState().messagesWith(room);
  const newest = list.findLast((message) => idInArchive(message, room));
  return newest && { id: idInArchive(newest, room), ts: newest.ts };
}
