import { create } from 'zustand';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { isRecord, ownValue, withoutKey } from '../../common/record';
import { cutText } from '../../common/text';
import { createDelayedWrite } from '../../platform/delayed-write';
import { appLog } from '../../platform/log';
import { readStoredJson, storedText } from '../../platform/stored-text';

const STORAGE_KEY = 'orvanta.chatDrafts';
const STORED_LENGTH = 20_000;
const STORED_CHATS = 200;
const WRITE_DELAY_MS = 300;

/** What somebody has begun to write in one chat. */
interface ChatDraft {
  text: string;
  at: number;
}

type Drafts = Readonly<Record<string, ChatDraft>>;

/** The unsent texts of the account, by chat. They are on no other device. */
const useDrafts = create<Drafts>()(() => ({}));

let account = '';
/** The chats whose drafts have changed here since the last write; the others may be another tab's. */
const changedChats = new Set<string>();
/** Storing is no part of a key press, which has to be on the screen at once. */
const writing = createDelayedWrite(write, WRITE_DELAY_MS);

export function useChatDraft(chat: string): string {
  return useDrafts((drafts) => textOf(drafts, chat));
}

export function getChatDraft(chat: string): string {
  return textOf(useDrafts.getState(), chat);
}

export function setChatDraft(chat: string, text: string): void {
  const key = bareJid(chat);
  const drafts = useDrafts.getState();
  const changed = text ? { ...drafts, [key]: { text, at: Date.now() } } : withoutKey(drafts, key);
  if (changed === drafts) return;
  useDrafts.setState(changed, true);
  changedChats.add(key);
  writing.soon();
}

/** Whoever logs out leaves nothing half-written behind. */
export function clearAllChatDrafts(): void {
  useDrafts.setState({}, true);
  for (const chat of Object.keys(read())) changedChats.add(chat);
  writing.now();
}

function followAccount({ jid }: { jid: string | null }): void {
  const next = bareJid(jid ?? '');
  if (next === account) return;
  writing.now();
  changedChats.clear();
  account = next;
  useDrafts.setState(read(), true);
}

followAccount(useSession.getState());
useSession.subscribe(followAccount);

function textOf(drafts: Drafts, chat: string): string {
  return ownValue(drafts, bareJid(chat))?.text ?? '';
}

function read(): Drafts {
  const stored = account && readStoredJson(storedText, storageKey());
  if (!isRecord(stored)) return {};
  return Object.fromEntries(
    Object.entries(stored).flatMap(([chat, draft]) =>
      isRecord(draft) && typeof draft.text === 'string'
        ? [[chat, { text: draft.text, at: Number(draft.at) || 0 }]]
        : [],
    ),
  );
}

function write(): void {
  if (!account) return;
  const drafts = useDrafts.getState();
  const others = Object.entries(read()).filter(([chat]) => !changedChats.has(chat));
  const changed = Object.entries(drafts).filter(([chat]) => changedChats.has(chat));
  const kept = [...others, ...changed]
    .filter(([, { text }]) => text.trim())
    .sort(([, a], [, b]) => b.at - a.at)
    .slice(0, STORED_CHATS)
    .map(([chat, { text, at }]) => [chat, { text: cutText(text, STORED_LENGTH), at }]);
  const text = kept.length > 0 ? JSON.stringify(Object.fromEntries(kept)) : null;
  if (!storedText.write(storageKey(), text)) {
    appLog.warn('ui', 'drafts not stored', { chats: kept.length });
    return;
  }
  changedChats.clear();
}

function storageKey(): string {
  return `${STORAGE_KEY}.${account}`;
}
