import { getBridge } from '../../bridge/bridge';
import { type Account, whileLoggedIn } from '../../chats/account';
import { useChatPrefs } from '../../chats/chat-prefs';
import { conversationKey, peerIn } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { appLog } from '../../platform/log';
import { settleUnsent } from '../sending/unsent-texts';
import { type AccountHistory, createAccountHistory } from './account-history';
import { withoutFutureTimes } from './future-times';
import { showOnList } from './listed-chat';

let history: AccountHistory | null = null;
/** Ends when the accounts before this one have been written. */
let earlier: Promise<unknown> = Promise.resolve();
let isReady = false;
let isStarted = false;
const readyListeners = new Set<() => void>();

/** Keeps the messages of whoever is logged in on the disk, and brings them back at the next start. */
export function initLocalHistory(): void {
  if (isStarted) return;
  isStarted = true;
  whileLoggedIn(openHistory);
  // A phone may end the application as soon as nobody sees it, and tells nobody.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) void flushLocalHistoryNow();
  });
  appLog.info('history', 'local history sync init');
}

/** Whether the stored chats of the account are loaded, or there are none. */
export function isLocalHistoryReady(): boolean {
  return isReady;
}

/** Calls back once the stored chats are loaded, at once if they are. */
export function onLocalHistoryReady(callback: () => void): () => void {
  if (isReady) callback();
  else readyListeners.add(callback);
  return () => readyListeners.delete(callback);
}

/** Calls back, once, when the chats at the top of the list are loaded; the others follow. */
export function onNewestChatsLoaded(callback: () => void): () => void {
  let isOver = false;
  const loaded = history?.newest ?? Promise.resolve();
  void loaded.then(() => {
    if (!isOver) callback();
  });
  return () => {
    isOver = true;
  };
}

/** Resolves when the stored messages of a chat are there. The chat comes before all others then. */
export async function loadChatHistory(peer: BareJid): Promise<void> {
  // Who waits only needs the chat as far as it can be read.
  await history?.load(conversationKey(history.account, peer)).catch(() => {});
}

/** Resolves when every stored message of the account is here, and fails if one can't be read. */
export async function loadWholeHistory(): Promise<void> {
  await history?.loadEvery();
}

/** Whether everything that has changed until now has reached the disk, where there is one. */
export async function isHistoryStored(): Promise<boolean> {
  return (await history?.stored()) ?? true;
}

/** Writes at once what has changed. */
export async function flushLocalHistoryNow(): Promise<void> {
  await Promise.all([earlier, history?.flush()]);
}

/** The user has deleted a chat from this device. */
export function deleteChatHistory(peer: BareJid): void {
  history?.deleteChat(conversationKey(history.account, peer));
}

function openHistory({ jid }: Account): () => void {
  const opened = createAccountHistory(jid, { show, order }, earlier);
  history = opened;
  useSession.setState({ pastSince: Number.POSITIVE_INFINITY });
  opened.follow(useSession.getState().messages);
  void opened.ready.then(() => noteReady(opened));
  const stopFollowing = useSession.subscribe(({ messages }, before) => {
    if (messages !== before.messages) opened.follow(messages);
  });
  return () => {
    stopFollowing();
    history = null;
    isReady = false;
    earlier = Promise.all([earlier, opened.leave()]);
  };
}

function noteReady(loaded: AccountHistory): void {
  if (loaded !== history) return;
  isReady = true;
  if (getBridge().historyPut) useSession.setState({ pastSince: 0 });
  const listeners = [...readyListeners];
  readyListeners.clear();
  for (const tell of listeners) tell();
}

function show(chatKey: string, list: readonly ChatMessage[]): void {
  const { messages } = useSession.getState();
  const peer = peerOf(chatKey);
  const shown = settled(peer, list);
  useSession.setState({ messages: { ...messages, [chatKey]: shown } });
  const last = shown.at(-1);
  if (last) showOnList(peer, last);
}

/** A list from a disk, which may be older than what has become of its last messages. */
export function settled(peer: BareJid, list: readonly ChatMessage[]): readonly ChatMessage[] {
  return settleUnsent(peer, withoutFutureTimes(list));
}

/** The chats that people look at first come first. */
function order(chatKeys: readonly string[]): string[] {
  const { byJid } = useChatPrefs.getState();
  const lastTs = (chatKey: string) => byJid[peerOf(chatKey)]?.lastTs ?? 0;
  return chatKeys.toSorted((a, b) => lastTs(b) - lastTs(a));
}

function peerOf(chatKey: string): BareJid {
  return peerIn(chatKey, history?.account ?? '');
}
