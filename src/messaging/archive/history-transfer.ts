import { currentAccount } from '../../chats/account';
import { peerIn } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { MessageMap } from '../../chats/types';
import { onLocalHistoryReady } from './history';
import { showOnList } from './listed-chat';
import { isMessage, mergeChatLists } from './merge-chats';

/** All chats of the account, for a backup or another device. */
export async function exportAllHistory(): Promise<{ chats: MessageMap }> {
  if (!currentAccount().jid) return { chats: {} };
  await new Promise<void>((resolve) => onLocalHistoryReady(resolve));
  return { chats: ownChats(useSession.getState().messages) };
}

/** Joins chats of a backup or another device with what is here. What this device knows stays. */
export function importHistory(incoming: Readonly<Record<string, readonly unknown[]>>): {
  added: number;
  replaced: number;
} {
  const { jid: account } = currentAccount();
  const { messages } = useSession.getState();
  const merged: Record<string, MessageMap[string]> = {};
  let added = 0;
  for (const [chatKey, list] of Object.entries(ownChats(incoming))) {
    const current = messages[chatKey] ?? [];
    const joined = mergeChatLists(current, list.filter(isMessage));
    if (joined === current || joined.length === 0) continue;
    merged[chatKey] = joined;
    added += Math.max(0, joined.length - current.length);
  }
  const changed = Object.entries(merged);
  if (changed.length > 0) useSession.setState({ messages: { ...messages, ...merged } });
  for (const [chatKey, list] of changed) {
    const last = list.at(-1);
    if (last) showOnList(peerIn(chatKey, account), last);
  }
  return { added, replaced: changed.length };
}

/** Those of the account that is logged in: nobody would see the others, nor store them. */
function ownChats<List>(chats: Readonly<Record<string, List>>): Record<string, List> {
  const { jid: account } = currentAccount();
  const own = Object.entries(chats).filter(([chatKey]) => chatKey.split('|').includes(account));
  return Object.fromEntries(own);
}
