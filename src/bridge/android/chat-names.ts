import { bytesToHex } from '../../common/bytes';

/** Leaves room in the 255 characters of a file name for the endings. */
const LONGEST_STEM = 200;
const HASH_MARK = '==';

/** Accounts that differ only in letter case share a folder. */
export async function accountFolder(
  account: string,
  place: 'history' | 'files' = 'history',
): Promise<string> {
  const hash = await digest('SHA-1', account.trim().toLowerCase());
  return `${place}/${hash.slice(0, 16)}`;
}

/**
 * A chat's file name without its ending. It has no dot, no slash, and no "%", which the phone might
 * take for an encoded path. Fails on what is no text, such as half an emoji.
 */
export async function chatStem(chatKey: string): Promise<string> {
  const stem = encodeURIComponent(chatKey)
    .replace(/[.*]/g, (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`)
    .replaceAll('%', '=');
  return stem.length <= LONGEST_STEM ? stem : HASH_MARK + (await digest('SHA-256', chatKey));
}

/** The chat that a file name tells, or null where only the file itself does. Fails on others. */
export function chatKeyIn(stem: string): string | null {
  return stem.startsWith(HASH_MARK) ? null : decodeURIComponent(stem.replaceAll('=', '%'));
}

async function digest(algorithm: string, text: string): Promise<string> {
  const hash = await crypto.subtle.digest(algorithm, new TextEncoder().encode(text));
  return bytesToHex(new Uint8Array(hash));
}
