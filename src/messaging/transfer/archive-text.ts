import { findContact } from '../../chats/contact-list';
import { conversationKey, peerIn } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { ChatMessage, MessageMap } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { isRecord } from '../../common/record';
import { Failure } from '../../platform/failure';
import { isMessage } from '../archive/merge-chats';

/** The lists of messages stand in an entry of the record of chats, in the archive's own record. */
export const ARCHIVE_DEPTH = 4;
const VERSION = 1;
const MESSAGES_AT_ONCE = 50;

/** What an archive has brought. */
export interface TransferArchive {
  chats: Map<string, ChatMessage[]>;
  /** By chat, as the other device names them. */
  names: Map<string, string>;
}

/** The archive as a JSON text in pieces: as a whole it could be too long. */
export function* archiveText(account: BareJid, chats: MessageMap): Generator<string> {
  const head = JSON.stringify({ v: VERSION, account, exportedAt: Date.now(), chats: {} });
  yield head.slice(0, -2);
  const { contacts } = useSession.getState();
  let separator = '';
  for (const [chatKey, messages] of Object.entries(chats)) {
    const { name, kind } = findContact(contacts, peerIn(chatKey, account)) ?? {};
    const entry = JSON.stringify({ name: name || undefined, kind, messages: [] });
    yield `${separator}${JSON.stringify(chatKey)}:${entry.slice(0, -2)}`;
    for (let start = 0; start < messages.length; start += MESSAGES_AT_ONCE) {
      const list = JSON.stringify(messages.slice(start, start + MESSAGES_AT_ONCE)).slice(1, -1);
      yield start > 0 ? `,${list}` : list;
    }
    yield ']}';
    separator = ',';
  }
  yield '}}';
}

/** Takes an archive that comes as `readJson` makes it, with the chats of one account. */
export async function readArchive(
  account: BareJid,
  documents: AsyncIterable<unknown>,
): Promise<TransferArchive> {
  const archive: TransferArchive = { chats: new Map(), names: new Map() };
  let version: unknown;
  let hasChats = false;
  for await (const document of documents) {
    if (!isRecord(document)) throw new Failure('transfer_unknown_format');
    version = document.v ?? version;
    if (!isRecord(document.chats)) continue;
    hasChats = true;
    for (const [chatKey, entry] of Object.entries(document.chats)) {
      const isOwn = chatKey === conversationKey(account, peerIn(chatKey, account));
      if (isOwn) addEntry(archive, chatKey, entry);
    }
  }
  if (version !== VERSION || !hasChats) throw new Failure('transfer_unknown_format');
  return archive;
}

function addEntry({ chats, names }: TransferArchive, chatKey: string, entry: unknown): void {
  if (!isRecord(entry) || !Array.isArray(entry.messages)) return;
  if (typeof entry.name === 'string') names.set(chatKey, entry.name);
  const messages = chats.get(chatKey) ?? [];
  for (const message of entry.messages) {
    if (isMessage(message)) messages.push(normalizeTransferredMessage(message));
  }
  if (messages.length > 0) chats.set(chatKey, messages);
}

/** The other device sends it, or has done so: here it doesn't wait for anything. */
function normalizeTransferredMessage(message: ChatMessage): ChatMessage {
  return message.receipt === 'sending' ? { ...message, receipt: 'sent' } : message;
}
