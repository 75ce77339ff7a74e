import { type BareJid, bareJid } from '../common/jid';
import { ownValue, withFields, withoutKey } from '../common/record';
import { runSteps } from '../platform/steps';
import { findContact, updateContact } from './contact-list';
import { chatOfMessage, conversationKey, messageKey, messagesIn } from './conversation';
import { forgotten } from './forgotten';
import { isHiddenMessage, withoutHiddenMessages } from './hidden-bodies';
import { mediaOfText } from './media-kind';
import { mergeDuplicateMessage } from './merge-message';
import { messageIds } from './message-ids';
import type { MessageIndex } from './message-index';
import { insertInOrder, replaceInOrder } from './message-order';
import { mirrorToPrefs } from './mirror';
import { withNewestMessage } from './newest-message';
import { chatsPlan } from './plan';
import { previewOf } from './preview';
import { reactionsOf, withReactions } from './reaction-sets';
import type { ReaderCache } from './readers';
import type { RemovedContacts } from './removed-contacts';
import { isFuture, serverNow } from './server-clock';
import type { SessionAccess } from './session-state';
import type { ChatMessage, MediaSize, MessageMap, ReceiptState } from './types';
import { isUnconfirmed } from './unconfirmed';

const RECEIPT_RANK: Record<ReceiptState, number> = {
  failed: 0,
  sending: 1,
  sent: 2,
  delivered: 3,
  displayed: 4,
};

const MAX_READERS = 200;

export interface MessageActions {
  /** Stores one message; false when it was refused or only completed a stored copy. */
  addMessage(message: ChatMessage): boolean;
  /** Stores a page of the archive and tells how many of its messages were new. */
  prependMessages(peer: BareJid, page: readonly ChatMessage[]): number;
  /** Sets fields of an own message, its receipt also to a lower state. */
  patchOwnMessage(id: string, fields: Partial<Omit<ChatMessage, 'id'>>): void;
  /** Raises receipts, never lowers them. A receipt speaks only for the chat it came from. */
  updateReceipt(id: string, state: ReceiptState, peer?: BareJid): void;
  addMessageReader(room: BareJid, messageId: string, nick: string): void;
  /** What a person has chosen at that time, with that edit before them; only their newest choice counts. */
  setMessageReactions(
    peer: BareJid,
    messageId: string,
    reactor: string,
    emojis: readonly string[],
    chosenAt?: number,
    seenEdit?: string,
  ): void;
  getMyReactions(peer: BareJid, messageId: string): string[];
  /** Notes how large the picture of a message is, once it has been seen. */
  setMediaSize(peer: BareJid, messageId: string, size: MediaSize): void;
  /** Other words for a text that nobody has read yet, so it doesn't count as edited. */
  rewordMessage(peer: BareJid, messageId: string, body: string): void;
  /** `openedAt`: when the edit came, if it is older. `hiddenFrom`: who in the room hasn't got it. */
  applyMessageCorrection(
    peer: BareJid,
    messageId: string,
    body: string,
    editedAt?: number,
    facts?: Pick<ChatMessage, 'openedAt' | 'hiddenFrom' | 'editId'>,
  ): void;
  /** `hiddenFrom`: who in the room hasn't heard of it, and goes on reading the message. */
  markMessageRetracted(peer: BareJid, messageId: string, hiddenFrom?: readonly string[]): void;
  /** The archive won't bring the message back, unless `isForgotten` is false. */
  deleteMessageLocal(peer: BareJid, messageId: string, options?: { isForgotten: boolean }): void;
  clearChat(peer: BareJid): void;
  /** The loaded messages of a chat, in the order of time. */
  messagesWith(peer: BareJid): readonly ChatMessage[];
  /** The message that anyone may name by this id: its own, its sender's or an archive's. */
  findMessage(peer: BareJid, anyId: string): ChatMessage | undefined;
  findOwnMessage(id: string): ChatMessage | undefined;
  /** Replaces this very record; false when the chat no longer holds it. */
  replaceMessage(peer: BareJid, message: ChatMessage, changed: ChatMessage): boolean;
}

interface ChatChange {
  added?: readonly ChatMessage[];
  replaced?: ReadonlyMap<ChatMessage, ChatMessage>;
}

export function messageActions(
  { get, change }: SessionAccess,
  removed: RemovedContacts,
  index: MessageIndex,
  readers: ReaderCache,
): MessageActions {
  /** The lists after a change of one of them. */
  function changedMessages(chat: string, { added = [], replaced }: ChatChange): MessageMap {
    const { messages } = get();
    const list = messages[chat] ?? [];
    const kept = replaced?.size ? replaceInOrder(list, replaced) : list;
    return { ...messages, [chat]: insertInOrder(kept, added) };
  }

  /** Writes the lists and the chat's newest message in one step. */
  function store(messages: MessageMap, peer: BareJid, newest?: ChatMessage): void {
    if (!newest) {
      change({ messages });
      return;
    }
    const { ts } = newest;
    const preview = previewOf(newest, get().contacts);
    const contacts = withNewestMessage(get(), peer, { preview, ts }, removed);
    change({ messages, contacts });
    if (findContact(contacts, peer)) mirrorToPrefs((prefs) => prefs.touchChat(peer, ts));
  }

  function withKnownReaders(peer: string, message: ChatMessage): ChatMessage {
    if (message.readBy?.length) return message;
    const readBy = readers.readers(peer, messageIds(message));
    return readBy.length > 0 ? { ...message, readBy } : message;
  }

  /** The stored copy of a message that came a second time. */
  function storedCopy(chat: string, message: ChatMessage): ChatMessage | undefined {
    const key = messageKey(message);
    return index
      .find(get().messages, chat, message.id)
      .find((other) => other.id === message.id && messageKey(other) === key);
  }

  function chatOf(peer: string): string | null {
    const account = get().jid;
    return account ? conversationKey(account, peer) : null;
  }

  function findMessage(peer: string, id: string): ChatMessage | undefined {
    const chat = chatOf(peer);
    return chat && id ? index.find(get().messages, chat, id)[0] : undefined;
  }

  /** The message whose own id it is: what reactions and corrections made here name. */
  function findById(peer: string, id: string): ChatMessage | undefined {
    const chat = chatOf(peer);
    if (!chat || !id) return undefined;
    return index.find(get().messages, chat, id).find((message) => message.id === id);
  }

  /** Replaces one message by its changed copy; nothing when the copy is the same. */
  function replaceOne(chat: string, message: ChatMessage, changed: ChatMessage): MessageMap {
    return changed === message
      ? get().messages
      : changedMessages(chat, { replaced: new Map([[message, changed]]) });
  }

  function patch(peer: string, message: ChatMessage, fields: Partial<ChatMessage>): void {
    const chat = chatOf(peer);
    if (chat) change({ messages: replaceOne(chat, message, withFields(message, fields)) });
  }

  function changeWords(
    peer: BareJid,
    messageId: string,
    body: string,
    edit?: Partial<ChatMessage>,
  ): void {
    const chat = chatOf(peer);
    const message = findById(peer, messageId);
    if (!chat || !message) return;
    // A text that is only a link shows what it links to; a corrected one may no longer be a link.
    const isOwnMedia = !message.mediaUrl || message.mediaUrl === message.body;
    const media = isOwnMedia ? { mediaUrl: undefined, ...mediaOfText(body) } : {};
    const corrected = withFields(message, { ...media, body, ...edit });
    store(replaceOne(chat, message, corrected), peer, corrected);
    tellFilesGone(peer, [message]);
  }

  /** To be called once the messages are changed: another one may still show the same file. */
  function tellFilesGone(peer: BareJid, changed: readonly ChatMessage[]): void {
    for (const { mediaUrl } of changed) {
      const isShown = () => messagesIn(get(), peer).some((other) => other.mediaUrl === mediaUrl);
      if (mediaUrl && !isShown()) void runSteps(chatsPlan.fileDeleted, peer, mediaUrl);
    }
  }

  return {
    addMessage(message) {
      const account = get().jid;
      if (!account || isHiddenMessage(message)) return false;
      const peer = chatOfMessage(message);
      const verdict = forgotten().noReturnVerdict(peer, message);
      if (verdict === 'drop') return false;
      if (verdict === 'unhide') forgotten().allowChatBack(peer);

      const chat = conversationKey(account, peer);
      const stored = storedCopy(chat, message);
      if (stored) {
        const merged = mergeDuplicateMessage(stored, message);
        if (!merged) return false;
        const wasRepaired = stored.omemoError && !merged.omemoError;
        store(replaceOne(chat, stored, merged), peer, wasRepaired ? merged : undefined);
        return false;
      }

      const added = withKnownReaders(peer, message);
      const lastTs = findContact(get().contacts, peer)?.lastTs;
      const isNewest = !message.fromArchive || lastTs === undefined || message.ts >= lastTs;
      store(changedMessages(chat, { added: [added] }), peer, isNewest ? added : undefined);
      return true;
    },

    prependMessages(peer, page) {
      const account = get().jid;
      const visible = withoutHiddenMessages(page);
      if (!account || visible.length === 0) return 0;
      const { noReturnVerdict, allowChatBack } = forgotten();
      const verdicts = visible.map((message) =>
        noReturnVerdict(peer, { ...message, fromArchive: true }),
      );
      if (verdicts.includes('unhide')) allowChatBack(peer);

      const chat = conversationKey(account, peer);
      const replaced = new Map<ChatMessage, ChatMessage>();
      // A text sent again after a lost connection stands in the archive twice, under one id.
      const added = new Map<string, ChatMessage>();
      for (const [at, message] of visible.entries()) {
        if (verdicts[at] === 'drop' || !message.id) continue;
        const key = messageKey(message);
        const stored = storedCopy(chat, message);
        if (stored) {
          const merged = mergeDuplicateMessage(replaced.get(stored) ?? stored, message);
          if (merged) replaced.set(stored, merged);
          continue;
        }
        const sibling = added.get(key);
        const joined = sibling && (mergeDuplicateMessage(sibling, message) ?? sibling);
        added.set(key, joined ?? withKnownReaders(peer, message));
      }
      if (added.size === 0 && replaced.size === 0) return 0;
      const messages = changedMessages(chat, { added: [...added.values()], replaced });
      store(messages, peer, messages[chat]?.at(-1));
      return added.size;
    },

    patchOwnMessage(id, fields) {
      const own = index.findOwn(get().messages, id).find(({ message }) => message.id === id);
      if (!own) return;
      const changed = withFields(own.message, { ...fields, id: own.message.id });
      change({ messages: replaceOne(own.chat, own.message, changed) });
    },

    updateReceipt(id, state, peer) {
      const { messages } = get();
      const chat = peer ? chatOf(peer) : index.findOwn(messages, id)[0]?.chat;
      if (!chat || !id) return;
      const named = index.find(messages, chat, id).filter((message) => message.mine);
      const [anchor] = named;
      if (!anchor) return;
      for (const message of named) void runSteps(chatsPlan.ownMessageNamed, message.id);
      const seen =
        state === 'displayed'
          ? index
              .notDisplayed(messages, chat)
              .filter((message) => message.ts <= anchor.ts && hasArrived(message))
          : [];
      const raised = new Map<ChatMessage, ChatMessage>();
      for (const message of new Set([...named, ...seen])) {
        const { receipt } = message;
        if (receipt !== state && RECEIPT_RANK[receipt ?? 'sent'] <= RECEIPT_RANK[state]) {
          raised.set(message, { ...message, receipt: state });
        }
      }
      if (raised.size > 0) change({ messages: changedMessages(chat, { replaced: raised }) });
    },

    addMessageReader(room, messageId, nick) {
      if (!nick || !get().jid) return;
      const message = findMessage(room, messageId);
      const readBy = message?.readBy ?? [];
      // One person can read it under any number of names.
      if (readBy.length >= MAX_READERS) return;
      readers.remember(room, message ? messageIds(message) : [messageId], nick);
      if (message && !readBy.includes(nick)) patch(room, message, { readBy: [...readBy, nick] });
    },

    setMessageReactions(peer, messageId, reactor, emojis, chosenAt = serverNow(), seenEdit) {
      const message = findById(peer, messageId);
      const person = bareJid(reactor);
      if (!message || message.retracted) return;
      const last = ownValue(message.reactedAt, person) ?? 0;
      if (chosenAt < last && !isFuture(last)) return;
      patch(peer, message, {
        reactions: withReactions(message.reactions, person, emojis),
        reactedAt: { ...message.reactedAt, [person]: chosenAt },
        reactedTo: { ...message.reactedTo, [person]: seenEdit },
      });
    },

    getMyReactions(peer, messageId) {
      return reactionsOf(findById(peer, messageId)?.reactions, get().jid ?? '');
    },

    setMediaSize(peer, messageId, { width, height }) {
      const message = findById(peer, messageId);
      const known = message?.mediaSize;
      if (!message || (known?.width === width && known.height === height)) return;
      patch(peer, message, { mediaSize: { width, height } });
    },

    rewordMessage: (peer, messageId, body) => changeWords(peer, messageId, body),

    applyMessageCorrection(peer, messageId, body, editedAt = serverNow(), facts = {}) {
      const { openedAt = editedAt, editId } = facts;
      const hiddenFrom = facts.hiddenFrom ?? findById(peer, messageId)?.hiddenFrom;
      const edit = { edited: true, editedAt, editId, openedAt, hiddenFrom };
      changeWords(peer, messageId, body, edit);
    },

    markMessageRetracted(peer, messageId, hiddenFrom) {
      const chat = chatOf(peer);
      const message = findMessage(peer, messageId);
      if (!chat || !message) return;
      const retracted = withFields(message, {
        retracted: true,
        body: 'Сообщение удалено',
        mediaKind: 'text',
        mediaUrl: undefined,
        fileName: undefined,
        mime: undefined,
        reactions: undefined,
        hiddenFrom: hiddenFrom?.length ? hiddenFrom : undefined,
      });
      const messages = replaceOne(chat, message, retracted);
      store(messages, peer, messages[chat]?.at(-1));
      tellFilesGone(peer, [message]);
    },

    deleteMessageLocal(peer, messageId, { isForgotten } = { isForgotten: true }) {
      void runSteps(chatsPlan.messageDeleted, messageId);
      const { messages } = get();
      const chat = chatOf(peer);
      if (!chat || !messageId) return;
      const gone = index
        .find(messages, chat, messageId)
        .filter((message) => message.id === messageId || message.originId === messageId);
      if (gone.length === 0) return;
      if (isForgotten) forgotten().forgetMessages(gone);
      const kept = (messages[chat] ?? []).filter((message) => !gone.includes(message));
      const last = kept.at(-1);
      const ts = last?.ts ?? serverNow();
      const newest = { preview: last ? previewOf(last, get().contacts) : '', ts, isLast: true };
      change({
        messages: { ...messages, [chat]: kept },
        contacts: withNewestMessage(get(), peer, newest, removed),
      });
      tellFilesGone(peer, gone);
      mirrorToPrefs((prefs) => prefs.touchChat(peer, ts));
    },

    clearChat(peer) {
      const chat = chatOf(peer);
      if (!chat) return;
      const { contacts, messages } = get();
      void runSteps(chatsPlan.chatEmptied, peer);
      const lastTs = findContact(contacts, peer)?.lastTs;
      forgotten().forgetChat(peer, messagesIn(get(), peer), { lastTs, isDeleted: false });
      readers.forgetRoom(peer);
      change({
        messages: withoutKey(messages, chat),
        contacts: updateContact(contacts, peer, () => ({
          lastPreview: undefined,
          lastTs: undefined,
          unread: 0,
        })),
      });
      // Otherwise the count of the deleted messages would be back after a restart.
      mirrorToPrefs((prefs) => prefs.setReadState(peer, { unread: 0 }));
    },

    messagesWith: (peer) => messagesIn(get(), peer),
    findMessage,
    findOwnMessage(id) {
      const own = index.findOwn(get().messages, id);
      return own.find(({ message }) => message.id === id)?.message;
    },

    replaceMessage(peer, message, changed) {
      const chat = chatOf(peer);
      if (!chat || !index.find(get().messages, chat, message.id).includes(message)) return false;
      store(replaceOne(chat, message, changed), peer, changed);
      return true;
    },
  };
}

/** A message that is still on its way, or was lost there, can't have been seen. */
function hasArrived({ id, receipt }: ChatMessage): boolean {
  return receipt !== 'sending' && receipt !== 'failed' && !isUnconfirmed(id);
}
