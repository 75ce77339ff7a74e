import { getBridge } from '../../bridge/bridge';
import { currentAccount } from '../../chats/account';
import { peerIn } from '../../chats/conversation';
import { forgotten } from '../../chats/forgotten';
import { withoutHiddenMessages } from '../../chats/hidden-bodies';
import { useSession } from '../../chats/store';
import type { ChatMessage, MessageMap } from '../../chats/types';
import { createBreaks } from '../../common/breaks';
import type { BareJid } from '../../common/jid';
import { isHistoryStored, loadWholeHistory, settled } from './history';
import { showOnList } from './listed-chat';
import { isMessage, mergeChatLists } from './merge-chats';

const MESSAGES_AT_ONCE = 500;

/** What holds the chats now; "tab" where nothing outlasts the page. */
export type HistoryPlace = 'stored' | 'not_stored' | 'tab';

/** All chats of the account, for a backup or another device. Fails if one can't be read now. */
export async function exportAllHistory(): Promise<{ chats: MessageMap }> {
  if (!currentAccount().jid) return { chats: {} };
  await loadWholeHistory();
  return { chats: ownChats(useSession.getState().messages) };
}

/**
 * Joins chats of a backup or another device with what is here, one after the other. What the user
 * has deleted here stays so. It ends early when the account leaves.
 */
export async function importHistory(
  incoming: Readonly<Record<string, readonly unknown[]>>,
): Promise<{ added: number; replaced: number }> {
  const account = currentAccount();
  const takeBreak = createBreaks();
  let added = 0;
  let replaced = 0;
  for (const [chatKey, list] of Object.entries(ownChats(incoming))) {
    const peer = peerIn(chatKey, account.jid);
    const kept = await readable(peer, list, takeBreak);
    if (!account.isCurrent()) break;
    const { messages } = useSession.getState();
    const current = messages[chatKey] ?? [];
    const joined = mergeChatLists(current, settled(peer, kept), { isOwnCopy: true });
    const last = joined.at(-1);
    if (joined === current || !last) continue;
    useSession.setState({ messages: { ...messages, [chatKey]: joined } });
    // A message that didn't open may have stood there, and with another time.
    showOnList(peer, last, true);
    added += Math.max(0, joined.length - current.length);
    replaced += 1;
  }
  return { added, replaced };
}

/** Resolves when imported chats have reached the disk, or can't. */
export async function historyPlace(): Promise<HistoryPlace> {
  if (!getBridge().historyPut) return 'tab';
  return (await isHistoryStored()) ? 'stored' : 'not_stored';
}

async function readable(
  peer: BareJid,
  list: readonly unknown[],
  takeBreak: () => Promise<void>,
): Promise<readonly ChatMessage[]> {
  const kept: ChatMessage[] = [];
  for (let start = 0; start < list.length; start += MESSAGES_AT_ONCE) {
    await takeBreak();
    const deleted = forgotten();
    const messages = list.slice(start, start + MESSAGES_AT_ONCE).filter(isMessage);
    kept.push(...withoutHiddenMessages(messages).filter((message) => !deleted.has(peer, message)));
  }
  return kept;
}

/** Those of the account that is logged in: nobody would see the others, nor store them. */
function ownChats<List>(chats: Readonly<Record<string, List>>): Record<string, List> {
  const { jid: account } = currentAccount();
  const own = Object.entries(chats).filter(([chatKey]) => chatKey.split('|').includes(account));
  return Object.fromEntries(own);
}
