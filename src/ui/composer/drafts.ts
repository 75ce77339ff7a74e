import { create, useStore } from 'zustand';
import { type Account, perAccount } from '../../chats/account';
import type { BareJid } from '../../common/jid';
import { isRecord, ownValue, withoutKey } from '../../common/record';
import { cutText } from '../../common/text';
import { createDelayedWrite } from '../../platform/delayed-write';
import { appLog } from '../../platform/log';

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
const accountDrafts = perAccount(openDrafts);

export function useChatDraft(chat: BareJid): string {
  return useStore(accountDrafts().store, (drafts) => textOf(drafts, chat));
}

export function getChatDraft(chat: BareJid): string {
  return textOf(accountDrafts().store.getState(), chat);
}

export function setChatDraft(chat: BareJid, text: string): void {
  accountDrafts().set(chat, text);
}

/** Whoever logs out leaves nothing half-written behind. */
export function clearAllChatDrafts(): void {
  accountDrafts().clear();
}

function openDrafts({ record }: Account) {
  const stored = record('orvanta.chatDrafts.', readDrafts);
  const store = create<Drafts>()(stored.read);
  /** The chats whose drafts have changed here since the last write; the others may be another tab's. */
  const changedChats = new Set<string>();
  /** Storing is no part of a key press, which has to be on the screen at once. */
  const writing = createDelayedWrite(write, WRITE_DELAY_MS);

  function write(): void {
    const others = Object.entries(stored.read()).filter(([chat]) => !changedChats.has(chat));
    const changed = Object.entries(store.getState()).filter(([chat]) => changedChats.has(chat));
    const kept = [...others, ...changed]
      .filter(([, { text }]) => text.trim())
      .sort(([, a], [, b]) => b.at - a.at)
      .slice(0, STORED_CHATS)
      .map(([chat, { text, at }]) => [chat, { text: cutText(text, STORED_LENGTH), at }]);
    if (stored.write(kept.length > 0 ? Object.fromEntries(kept) : null)) changedChats.clear();
    else appLog.warn('ui', 'drafts not stored', { chats: kept.length });
  }

  return {
    store,

    set(chat: BareJid, text: string): void {
      const drafts = store.getState();
      const changed = text
        ? { ...drafts, [chat]: { text, at: Date.now() } }
        : withoutKey(drafts, chat);
      if (changed === drafts) return;
      store.setState(changed, true);
      changedChats.add(chat);
      writing.soon();
    },

    clear(): void {
      store.setState({}, true);
      for (const chat of Object.keys(stored.read())) changedChats.add(chat);
      writing.now();
    },
  };
}

function textOf(drafts: Drafts, chat: BareJid): string {
  return ownValue(drafts, chat)?.text ?? '';
}

function readDrafts(stored: unknown): Drafts {
  if (!isRecord(stored)) return {};
  return Object.fromEntries(
    Object.entries(stored).flatMap(([chat, draft]) =>
      isRecord(draft) && typeof draft.text === 'string'
        ? [[chat, { text: draft.text, at: Number(draft.at) || 0 }]]
        : [],
    ),
  );
}
