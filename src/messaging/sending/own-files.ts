import { currentAccount } from '../../chats/account';
import { bareJid } from '../../common/jid';
import { createIndexedTable, DatabaseRefused } from '../../platform/indexed-table';
import { appLog } from '../../platform/log';
import { loadOutbox } from './outbox-items';

/** The bytes of queued files, by account and message. */
const kept = createIndexedTable<Blob>('orvanta.outboxFiles.v1');
/** Files that are still being written. */
const keeping = new Map<string, Promise<void>>();
/** Recordings that aren't on the disk yet or found no space there, and files that it doesn't take. */
const held = new Map<string, Blob>();
/** Local links to what this device has sent, by message. */
const links = new Map<string, string>();

/** Keeps a file until it has left, over restarts. Fails when there is no space for it. */
export async function keepFile(messageId: string, file: Blob): Promise<void> {
  const key = keyOf(messageId);
  try {
    await write(key, file);
  } catch (error) {
    if (!(error instanceof DatabaseRefused)) throw error;
    held.set(key, file);
  }
}

/** Keeps a recording in memory until it is on the disk, which may be full. */
export function holdFile(messageId: string, recording: Blob): void {
  const key = keyOf(messageId);
  held.set(key, recording);
  write(key, recording).then(
    () => held.delete(key),
    (error) => appLog.error('upload', 'recording not kept', error),
  );
}

async function write(key: string, file: Blob): Promise<void> {
  const writing = kept.put(key, file);
  keeping.set(key, writing);
  try {
    await writing;
  } finally {
    keeping.delete(key);
  }
}

/** Before the end: resolves once nothing is being written any more. */
export async function filesKept(): Promise<void> {
  await Promise.allSettled(keeping.values());
}

export async function keptFile(messageId: string): Promise<Blob | undefined> {
  const key = keyOf(messageId);
  if (held.has(key)) return held.get(key);
  await keeping.get(key);
  return kept.get(key);
}

/** After a restart: the own message shows the file that still waits, if it is there. */
export async function showKeptFile(messageId: string): Promise<void> {
  const file = await keptFile(messageId).catch(() => undefined);
  if (file && !links.has(messageId)) rememberBlobUrl(messageId, URL.createObjectURL(file));
}

/** Never fails: what stays is deleted later. */
export async function forgetFile(messageId: string): Promise<void> {
  const key = keyOf(messageId);
  await keeping.get(key)?.catch(() => {});
  held.delete(key);
  await kept.delete(key).catch(() => {});
}

/** Online step: a crash or a change of account may have left files that nobody will send. */
export async function forgetLostFiles(): Promise<void> {
  for (const key of (await kept.entries()).keys()) {
    const [account = '', messageId] = key.split(' ');
    // Read only now: a file that was added meanwhile had its place in the queue before.
    const isQueued = loadOutbox(bareJid(account)).some(({ id }) => id === messageId);
    if (!isQueued) await kept.delete(key);
  }
}

/** Keeps the link of an own file, so that it shows without a download; ends an earlier one. */
export function rememberBlobUrl(messageId: string, url: string): void {
  if (links.get(messageId) !== url) revokeBlobUrl(messageId);
  links.set(messageId, url);
}

export function blobUrlFor(messageId: string): string | undefined {
  return links.get(messageId);
}

export function revokeBlobUrl(messageId: string): void {
  URL.revokeObjectURL(links.get(messageId) ?? '');
  links.delete(messageId);
}

/** Account step: the files of one account are none of the next one's business. */
export function revokeBlobUrls(): void {
  for (const messageId of links.keys()) revokeBlobUrl(messageId);
}

function keyOf(messageId: string): string {
  return `${currentAccount().jid} ${messageId}`;
}
