import { type BareJid, bareJid } from '../common/jid';
import { isRecord, ownValue } from '../common/record';
import { type Account, currentAccount, perAccount } from './account';
import type { AccountRecord } from './account-record';
import { isRoom } from './contact-list';
import { isCabinJid } from './conversation';
import { messageIds } from './message-ids';
import { isFuture, notAfterNow, serverNow } from './server-clock';
import type { ChatMessage, Contact } from './types';

const IDS_MAX = 2000;
const DELETED_CHATS_MAX = 500;
const NEWEST_MESSAGES = 60;

interface Forgotten {
  /** By chat: everything up to this time of the server. */
  chats: Readonly<Record<string, number>>;
  /** Ids of single messages, the oldest first. */
  ids: readonly string[];
  /** The chats that are off the list until something new is said there, the latest last. */
  deleted: readonly BareJid[];
}

export type NoReturnVerdict = 'pass' | 'drop' | 'unhide';

/** What the user has deleted from this device only. The server's archive still has it. */
export const forgotten = perAccount((account) => {
  const stored = openRecord(account);
  let known: { ids: readonly string[]; set: ReadonlySet<string> } | null = null;

  /** Everything in the chat until then. A time that is still to come says nothing. */
  function upTo(peer: string): number {
    const time = ownValue(stored.read().chats, bareJid(peer)) ?? 0;
    return isFuture(time) ? 0 : time;
  }

  function has(peer: string, message: ChatMessage): boolean {
    const { ids } = stored.read();
    if (known?.ids !== ids) known = { ids, set: new Set(ids) };
    const { set } = known;
    if (message.ts <= upTo(peer)) return true;
    return set.size > 0 && messageIds(message).some((id) => set.has(id));
  }

  function isDeletedChat(jid: BareJid): boolean {
    const { deleted } = stored.read();
    return deleted.length > 0 && deleted.includes(jid);
  }

  function change(edit: (known: Forgotten) => Partial<Forgotten>): void {
    const before = stored.read();
    stored.write(limited({ ...before, ...edit(before) }));
  }

  return {
    upTo,
    has,
    isDeletedChat,

    /** Whether a message for a deleted chat is old ("drop") or brings the chat back ("unhide"). */
    noReturnVerdict(peer: BareJid, message: ChatMessage): NoReturnVerdict {
      if (!isDeletedChat(peer)) return 'pass';
      if (message.mine) return 'drop';
      return message.fromArchive && has(peer, message) ? 'drop' : 'unhide';
    },

    /** The user has deleted all that was said in a chat until now, and `isDeleted` says: the chat too. */
    forgetChat(
      peer: BareJid,
      messages: readonly ChatMessage[],
      { lastTs, isDeleted }: { lastTs?: number; isDeleted: boolean },
    ): void {
      const end = noReturnBoundary(messages, lastTs);
      // The archive may give the newest a slightly later time.
      const newest = messages.length - NEWEST_MESSAGES;
      const gone = messages.filter(({ ts }, at) => ts > end || at >= newest).flatMap(messageIds);
      change(({ chats, ids, deleted }) => ({
        chats: { ...chats, [peer]: end },
        ids: [...ids, ...gone],
        deleted: isDeleted ? [...deleted.filter((other) => other !== peer), peer] : deleted,
      }));
    },

    forgetMessages(messages: readonly ChatMessage[]): void {
      change(({ ids }) => ({ ids: [...ids, ...messages.flatMap(messageIds)] }));
    },

    /** The chat may stand on the list again, without what was said in it. */
    allowChatBack(jid: BareJid): void {
      if (!isDeletedChat(jid)) return;
      change(({ deleted }) => ({ deleted: deleted.filter((other) => other !== jid) }));
    },
  };
});

/** Only chats between two people stay away; rooms are left instead. */
export function canNoReturn(contact: Contact): boolean {
  const { jid, mucNick } = contact;
  const isPerson = jid.includes('@') && !isRoom(contact) && !mucNick && !isCabinJid(jid);
  return isPerson && jid !== currentAccount().jid;
}

/**
 * Where the past of a chat ends that is deleted: with its last message here. What the server has
 * besides, nobody has seen yet.
 */
function noReturnBoundary(messages: readonly ChatMessage[], lastTs?: number): number {
  const at = notAfterNow(lastTs ?? messages.at(-1)?.ts ?? serverNow());
  // Many archives know whole seconds only, and the next message may come within the same one.
  return messages.length > 0 ? at - (at % 1000) - 1 : at;
}

function limited({ chats, ids, deleted }: Forgotten): Forgotten {
  return { chats, ids: ids.slice(-IDS_MAX), deleted: deleted.slice(-DELETED_CHATS_MAX) };
}

function openRecord({ record }: Account): AccountRecord<Forgotten> {
  const stored = record('orvanta.forgotten.v1:', readForgotten);
  // Older versions kept the deleted chats apart.
  const apart = record('orvanta.noReturn.v1:', readDeletedChats);
  const deletedChats = apart.read();
  if (deletedChats.length === 0) return stored;
  const { chats, ids, deleted } = stored.read();
  const isTaken = stored.write(
    limited({
      chats: { ...Object.fromEntries(deletedChats.map(({ jid, at }) => [jid, at])), ...chats },
      ids: [...deletedChats.flatMap((chat) => chat.ids), ...ids],
      deleted: [...new Set([...deletedChats.map(({ jid }) => jid), ...deleted])],
    }),
  );
  if (isTaken) apart.write(null);
  return stored;
}

function readForgotten(stored: unknown): Forgotten {
  const { chats, ids, deleted } = isRecord(stored) ? stored : {};
  return {
    chats: Object.fromEntries(Object.entries(isRecord(chats) ? chats : {}).filter(isTimeOfChat)),
    ids: readTexts(ids),
    deleted: readTexts(deleted).map(bareJid),
  };
}

function isTimeOfChat(entry: [chat: string, time: unknown]): entry is [string, number] {
  return Number.isFinite(entry[1]);
}

function readDeletedChats(stored: unknown): { jid: BareJid; at: number; ids: string[] }[] {
  return Object.entries(isRecord(stored) ? stored : {}).flatMap(([jid, value]) => {
    // The oldest versions stored the bare time.
    const { at, ids } = isRecord(value) ? value : { at: value };
    const isTime = typeof at === 'number' && Number.isFinite(at);
    return isTime ? { jid: bareJid(jid), at, ids: readTexts(ids) } : [];
  });
}

function readTexts(stored: unknown): string[] {
  return Array.isArray(stored) ? stored.filter((text) => typeof text === 'string') : [];
}
