import { bareJid } from '../../common/jid';
import { appLog } from '../../platform/log';
import { findContact, isRoom } from '../../session/contact-list';
import { conversationKey } from '../../session/conversation';
import type { SessionGuard } from '../../session/guard';
import { NS, type XmlElement, xml } from '../../session/stanza';
import { useSession } from '../../session/store';
import { type ArchiveItem, queryArchive } from '../archive-query';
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
      for (const item of page.items) takeChatMessage(asRepeated(room, item));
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

/** The message as the room would repeat it to somebody who enters. */
function asRepeated(room: string, { message, archiveId, ts }: ArchiveItem): XmlElement {
  const stamp = ts === undefined ? undefined : new Date(ts).toISOString();
  return xml(
    'message',
    message.attrs,
    message.children,
    stamp && xml('delay', { xmlns: NS.DELAY, from: room, stamp }),
    archiveId && xml('stanza-id', { xmlns: NS.SID, by: room, id: archiveId }),
  );
}

function newestArchived(room: string): { id?: string; ts: number } | undefined {
  const { jid, messages } = useSession.getState();
  const list = messages[conversationKey(jid ?? '', room)] ?? [];
  for (const { stanzaIds, ts } of list.toReversed()) {
    const ref = stanzaIds?.find(({ by }) => bareJid(by) === room);
    if (ref) return { id: ref.id, ts };
  }
  return undefined;
}
