import { currentAccount } from '../../chats/account';
import type { ChatMessage, MessageMap } from '../../chats/types';
import { abortable } from '../../common/abortable';
import { type OmemoSnapshot, snapshotHasIdentity } from '../../common/omemo-snapshot';
import { isRecord } from '../../common/record';
import { accountNotes } from '../../notes/notes-store';
import { type NotesVault, parseVault } from '../../notes/vault';
import { allRoomRecipients } from '../../omemo/room-recipients';
import { cryptoWorker } from '../../omemo/worker-client';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { exportAllHistory } from '../archive/history-transfer';
import { isMessage } from '../archive/merge-chats';
import { messagingPlan } from '../plan';
import { type BackupFile, newBackupFile } from './file-text';
import { type Opening, openBackupPart, sealBackupPart } from './pack';
import type { BackupSealedPart } from './sealed-part';

const MAX_KEYS_BYTES = 2 ** 26;
const MAX_NOTES_BYTES = 2 ** 26;
const MAX_HISTORY_BYTES = 2 ** 30;
const MAX_ROOMS_BYTES = 2 ** 24;
const MAX_MORE_BYTES = 2 ** 24;
/** More than anybody has; the page would stand still over a million. */
const MAX_CHATS = 10_000;
const MESSAGES_AT_ONCE = 100;
/** The lists of a history stand in the record of its chats. */
const HISTORY_DEPTH = 2;

type ByName = Readonly<Record<string, unknown>>;

/** An opened key file. */
export interface BackupContents {
  /** Its bare JID. */
  account: string;
  identity: OmemoSnapshot;
  chats: Readonly<Record<string, readonly ChatMessage[]>>;
  notes: NotesVault | 'none' | 'broken';
  /** Whom the user lets read each group, by its address. */
  readers: ByName;
  /** What other features keep for the account. */
  records: ByName;
}

/** Keys, chats and notes of the account that is logged in, as they are now. */
export async function buildBackupFile(password: string): Promise<BackupFile> {
  const { jid: account } = currentAccount();
  if (!account) throw new Failure('logged_out');
  const notes = await accountNotes().whole();
  const identity = await cryptoWorker.exportIdentitySnapshot(account);
  if (!identity) throw new Failure('backup_without_own_key');
  const { chats } = await exportAllHistory().catch((error) => {
    appLog.warn('backup', 'history not complete', error);
    throw new Failure('backup_history_unread');
  });
  const id = await sealBackupPart(password, [JSON.stringify(identity)], MAX_KEYS_BYTES);
  if (!snapshotHasIdentity(await openIdentity({ password }, id)))
    throw new Failure('backup_unchecked');
  const hist = await sealHistory(password, chats);
  const syn = await sealNotes(password, notes);
  const rooms = await sealRecords(password, allRoomRecipients(account), MAX_ROOMS_BYTES);
  const more = await sealRecords(password, await readMoved(), MAX_MORE_BYTES);
  return newBackupFile({ account, deviceId: identity.deviceId, id, hist, syn, rooms, more });
}

async function sealHistory(
  password: string,
  chats: MessageMap,
): Promise<BackupSealedPart | undefined> {
  const count = Object.keys(chats).length;
  if (count > MAX_CHATS) throw new Failure('backup_unchecked');
  if (count === 0) return undefined;
  return sealBackupPart(password, historyText(chats), MAX_HISTORY_BYTES);
}

async function sealNotes(
  password: string,
  vault: NotesVault,
): Promise<BackupSealedPart | undefined> {
  if (vault.notes.length + vault.trash.length === 0) return undefined;
  return sealBackupPart(password, [JSON.stringify(vault)], MAX_NOTES_BYTES);
}

async function sealRecords(
  password: string,
  records: ByName,
  maxBytes: number,
): Promise<BackupSealedPart | undefined> {
  if (Object.keys(records).length === 0) return undefined;
  return sealBackupPart(password, [JSON.stringify(records)], maxBytes);
}

async function readMoved(): Promise<ByName> {
  const records = Object.entries(messagingPlan.movedRecords);
  const read = records.map(async ([name, record]) => [name, await record.read()] as const);
  const values = await Promise.all(read);
  return Object.fromEntries(values.filter(([, value]) => value !== undefined));
}

/**
 * Reads the whole file before anything is done with it. A small one can take minutes to unpack, so it
 * can be given up.
 */
export function openBackupFile(opening: Opening, file: BackupFile): Promise<BackupContents> {
  return abortable(openAll(opening, file), opening.signal);
}

async function openAll(opening: Opening, file: BackupFile): Promise<BackupContents> {
  const identity = await openIdentity(opening, file.id);
  if (!snapshotHasIdentity(identity)) throw new Failure('backup_without_key');
  const chats = file.hist ? await openHistory(opening, file.hist) : {};
  const notes = file.syn ? await openNotes(opening, file.syn) : 'none';
  const readers = await openRecords(opening, file.rooms, MAX_ROOMS_BYTES);
  const records = await openRecords(opening, file.more, MAX_MORE_BYTES);
  return { account: file.account, identity, chats, notes, readers, records };
}

async function openRecords(
  opening: Opening,
  part: BackupSealedPart | undefined,
  maxBytes: number,
): Promise<ByName> {
  const records = part && (await openWhole(opening, part, maxBytes));
  return isRecord(records) ? records : {};
}

/** Keys and chats don't wait for notes that can't be read. */
async function openNotes(
  opening: Opening,
  part: BackupSealedPart,
): Promise<BackupContents['notes']> {
  try {
    return parseVault(await openWhole(opening, part, MAX_NOTES_BYTES));
  } catch (error) {
    appLog.warn('backup', 'notes not opened', error);
    return 'broken';
  }
}

function* historyText(chats: MessageMap): Generator<string> {
  let before = '{';
  for (const [chatKey, list] of Object.entries(chats)) {
    yield `${before}${JSON.stringify(chatKey)}:[`;
    for (let start = 0; start < list.length; start += MESSAGES_AT_ONCE) {
      const text = JSON.stringify(list.slice(start, start + MESSAGES_AT_ONCE)).slice(1, -1);
      yield start > 0 ? `,${text}` : text;
    }
    before = '],';
  }
  yield ']}';
}

function openIdentity(opening: Opening, part: BackupSealedPart): Promise<unknown> {
  return openWhole(opening, part, MAX_KEYS_BYTES);
}

async function openWhole(
  opening: Opening,
  part: BackupSealedPart,
  maxBytes: number,
): Promise<unknown> {
  let value: unknown;
  for await (const document of openBackupPart(opening, part, { maxBytes, depth: 0 })) {
    value = document;
  }
  return value;
}

async function openHistory(
  opening: Opening,
  part: BackupSealedPart,
): Promise<Record<string, ChatMessage[]>> {
  const chats = new Map<string, ChatMessage[]>();
  const lists = { maxBytes: MAX_HISTORY_BYTES, depth: HISTORY_DEPTH };
  for await (const document of openBackupPart(opening, part, lists)) {
    if (!isRecord(document)) throw new Failure('backup_malformed');
    for (const [chatKey, list] of Object.entries(document)) {
      if (!Array.isArray(list)) throw new Failure('backup_malformed');
      const messages = chats.get(chatKey) ?? [];
      for (const message of list) if (isMessage(message)) messages.push(message);
      chats.set(chatKey, messages);
    }
    if (chats.size > MAX_CHATS) throw new Failure('backup_malformed');
  }
  return Object.fromEntries(chats);
}
