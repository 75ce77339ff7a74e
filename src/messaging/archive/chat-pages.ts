import { currentAccount, perAccount } from '../../chats/account';
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact, isRoom } from '../../chats/contact-list';
import { forgotten } from '../../chats/forgotten';
import { idInArchive } from '../../chats/message-ids';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { appLog } from '../../platform/log';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import { takeChange } from '../receiving/changes';
import { applyPendingDisplayedSync } from '../receiving/displayed-sync';
import { messagesTakenIn } from '../receiving/incoming';
import { findKnown, parsedCopy, withOwnNames } from '../receiving/known-message';
import {
  type ArchiveItem,
  type ArchiveQuery,
  checkCurrent,
  MamQueryCancelled,
  queryArchive,
} from './archive-query';
import { createArchiveReader } from './archived-message';
import { loadChatHistory } from './history';
import { timeBefore } from './message-times';

const PAGE_SIZE = 40;
/** So many pages at most lie between what was stored and what is new. */
const GAP_PAGES = 25;
/** By so much the time of a message may differ from the archive's. */
const CLOCK_TOLERANCE_MS = 60 * 60_000;

/** The page that each chat waits for; the guard tells whether anybody still does. */
const running = perAccount(() => new Map<string, SessionGuard>());

/**
 * Loads the newest page of a chat that has had none yet, and then the next ones until they reach
 * what this device had stored: nobody would look for a hole in the middle. Never fails.
 */
export async function ensureMamForChat(jid: BareJid): Promise<void> {
  const contact = findContact(useSession.getState().contacts, jid);
  if (contact?.mamLoaded || isLoading(jid)) return;
  try {
    let page = await loadPage(jid, undefined);
    for (let count = 1; page.hasGap && count < GAP_PAGES; count++) {
      page = await loadPage(jid, page.firstId);
    }
  } catch {
    // It has been logged, and the user can ask for more.
  }
}

/** Loads what came before; true when there is more. Never fails. */
export async function loadOlderMam(jid: BareJid): Promise<boolean> {
  const contact = findContact(useSession.getState().contacts, jid);
  if (contact?.mamComplete || isLoading(jid)) return false;
  try {
    const before = contact?.mamFirstId;
    const { isComplete, hasMessages } = await loadPage(jid, before, { isOlder: Boolean(before) });
    return !isComplete && hasMessages;
  } catch {
    return false;
  }
}

/** Reads everything since a message once more, as it may open now. Fails when that isn't possible. */
export async function readPastAgain(jid: BareJid, since: number): Promise<void> {
  const { contacts, setMamMeta } = useSession.getState();
  const { mamLoaded, mamComplete, mamFirstId } = findContact(contacts, jid) ?? {};
  const visited = new Set<string>();
  let page = await loadPage(jid, undefined, { visited });
  while (!page.isComplete && page.firstTs > since - CLOCK_TOLERANCE_MS) {
    page = await loadPage(jid, page.firstId, { visited });
  }
  // Whoever scrolls up goes on from where they were.
  if (mamLoaded) setMamMeta(jid, { mamLoaded, mamComplete, mamFirstId });
}

function isLoading(jid: BareJid): boolean {
  return running().get(jid)?.current() === true;
}

interface PageOptions extends Pick<ArchiveQuery, 'visited'> {
  /** It stands before everything that was stored. */
  isOlder?: boolean;
}

async function loadPage(jid: BareJid, before: string | undefined, options: PageOptions = {}) {
  const peer = jid;
  const guard = sessionGuard();
  const pages = running();
  const { setMamLoading, setMamMeta } = useSession.getState();
  pages.set(peer, guard);
  setMamLoading(peer, true);
  try {
    return await takePage(peer, before ?? '', options, guard);
  } catch (error) {
    if (error instanceof MamQueryCancelled) {
      appLog.info('mam', 'history query cancelled after account or connection change', { peer });
    } else {
      appLog.error('mam', 'query failed', error);
      setMamMeta(peer, { mamLoaded: true });
    }
    throw error;
  } finally {
    if (pages.get(peer) === guard) {
      pages.delete(peer);
      // After a reconnect too: while a page is said to be loading, nobody asks for another.
      if (guard.sameAccount()) setMamLoading(peer, false);
    }
  }
}

async function takePage(
  peer: BareJid,
  before: string,
  { visited, isOlder = false }: PageOptions,
  guard: SessionGuard,
) {
  const range: ArchiveQuery = { max: PAGE_SIZE, before, visited };
  const { contacts, findMessage, prependMessages, addMessage, setMamMeta } = useSession.getState();
  const contact = findContact(contacts, peer);
  const { jid: me } = currentAccount();
  const room = isRoom(contact) ? peer : undefined;
  const page = await queryArchive(room ? { ...range, room } : { ...range, with: peer }, guard);
  // Some of them may have come live as well, and must not be opened twice.
  await Promise.all([loadChatHistory(peer), messagesTakenIn()]);
  checkCurrent(guard);

  const options = { meBare: me, mucNick: contact?.mucNick, historyReplay: true };
  const reader = createArchiveReader(room ?? me, options);
  const items = page.items.filter((item) => isOf(peer, item, me));
  const read = await Promise.all(
    items.map(async (item) => {
      const known = findKnown(peer, item.message, me, item.archiveId);
      const ref = { by: room ?? me, id: item.archiveId };
      return known ? parsedCopy(item.message, known, [ref]) : (await reader.read(item)).parsed;
    }),
  );
  checkCurrent(guard);
  const parsed = read.filter((message) => message !== null);
  const found = parsed.filter(({ change }) => !change).map(({ msg }) => msg);
  const { has, upTo } = forgotten();
  const shown = withOwnNames(peer, found).filter((message) => !has(peer, message));
  const messages = inArchiveOrder(peer, shown, before ? findMessage(peer, before)?.ts : undefined);
  const hasGap = isBehindStored(peer, messages[0]);
  const added = prependMessages(peer, messages);
  for (const rerun of reader.deferred) {
    const again = await rerun();
    checkCurrent(guard);
    if (again) addMessage({ ...again.msg, fromArchive: true });
  }
  for (const message of parsed) if (message.change) takeChange(peer, message);
  applyPendingDisplayedSync();

  const isForgotten = (found[0]?.ts ?? Number.POSITIVE_INFINITY) <= upTo(peer);
  const isComplete = page.isComplete || page.items.length < PAGE_SIZE || isForgotten;
  const first = page.first ?? page.items[0]?.archiveId;
  // Down to the oldest stored message nothing is missing, and it may be thousands further on. But once
  // only: an own text that has waited is older here than in the archive, and would lead back.
  const isAmongStored = !hasGap && !isOlder;
  const mamFirstId = (isAmongStored && oldestArchived(peer, room ?? me)) || first;
  setMamMeta(peer, { mamLoaded: true, mamComplete: isComplete, mamFirstId });
  appLog.info('mam', 'query done', { peer, items: page.items.length, added, isComplete });
  return {
    isComplete,
    hasMessages: messages.length > 0,
    hasGap: hasGap && !isComplete,
    firstId: first,
    firstTs: page.items[0]?.ts ?? 0,
  };
}

/** What the archive calls the oldest message here that it has given. */
function oldestArchived(peer: BareJid, archive: string): string | undefined {
  const list = useSession.getState().messagesWith(peer);
  const oldest = list.find((message) => idInArchive(message, archive));
  return oldest && idInArchive(oldest, archive);
}

/** Whether something may be missing between the stored messages and this new one. */
function isBehindStored(peer: BareJid, oldest: ChatMessage | undefined): boolean {
  const { messagesWith, findMessage } = useSession.getState();
  const [first] = messagesWith(peer);
  return (
    oldest !== undefined &&
    first !== undefined &&
    first.ts < oldest.ts &&
    !findMessage(peer, oldest.id)
  );
}

function isOf(peer: BareJid, { message }: ArchiveItem, me: string): boolean {
  const { type, from = me, to = me } = message.attrs;
  const isMine = type !== 'groupchat' && bareJid(from) === me;
  const isOfPeer = bareJid(isMine ? to : from) === peer;
  if (!isOfPeer) appLog.warn('mam', 'archive result belongs to another conversation', { peer });
  return isOfPeer;
}

/** The messages with times that keep them in this order, before the one that is loaded already. */
function inArchiveOrder(
  peer: BareJid,
  messages: readonly ChatMessage[],
  end = Number.POSITIVE_INFINITY,
): ChatMessage[] {
  const { findMessage } = useSession.getState();
  const { peerReadUpToTs = 0 } = useChatPrefs.getState().get(peer);
  let next = end;
  return messages
    .toReversed()
    .map((message) => {
      const receipt = message.ts <= peerReadUpToTs ? 'displayed' : 'delivered';
      next = findMessage(peer, message.id)?.ts ?? timeBefore(next, message.ts);
      return { ...message, ts: next, receipt: message.mine ? receipt : undefined } as const;
    })
    .toReversed();
}
