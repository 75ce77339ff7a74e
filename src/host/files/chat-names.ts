import { createHash } from 'node:crypto';
import { access, open, readdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { hasCode, patiently } from './replace-file';

const EXTENSION = '.json';
const LONGEST_NAME = 255;
const HEAD_BYTES = 16_384;

/** Accounts that differ only in letter case share a folder. */
export function accountFolderName(account: string): string {
  const hash = createHash('sha1').update(account.trim().toLowerCase()).digest('hex');
  return hash.slice(0, 16);
}

/** The file name tells the chat, unless that would be too long: then the file itself does. */
export function chatFileName(chatKey: string): string {
  // Windows refuses "*", the one such character that the encoding leaves.
  const name = encodeURIComponent(chatKey).replaceAll('*', '%2A') + EXTENSION;
  if (name.length <= LONGEST_NAME) return name;
  return `=${createHash('sha256').update(chatKey).digest('hex')}${EXTENSION}`;
}

/** The keys of the chats that a folder holds. An entry that can't be read is only reported. */
export async function listChatKeys(
  folder: string,
  onSkipped: (name: string, error: unknown) => void,
): Promise<string[]> {
  const chatKeys: string[] = [];
  for (const name of await listFolder(folder)) {
    if (!name.endsWith(EXTENSION)) continue;
    try {
      chatKeys.push(await readChatKey(folder, name));
    } catch (error) {
      onSkipped(name, error);
    }
  }
  return chatKeys;
}

async function listFolder(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return [];
    throw error;
  }
}

async function readChatKey(folder: string, name: string): Promise<string> {
  if (name.startsWith('=')) return readStoredKey(join(folder, name));
  const chatKey = decodeURIComponent(name.slice(0, -EXTENSION.length));
  const current = join(folder, chatFileName(chatKey));
  // Older versions wrote "*" as it is.
  if (name.includes('*') && !(await exists(current))) await rename(join(folder, name), current);
  return chatKey;
}

async function readStoredKey(path: string): Promise<string> {
  const file = await patiently(() => open(path, 'r'));
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
    const head = buffer.toString('utf8', 0, bytesRead);
    return JSON.parse(/^\{"key":("(?:[^"\\]|\\.)*")/.exec(head)?.[1] ?? '');
  } finally {
    await file.close();
  }
}

async function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
