import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { readStoredJson, storedText } from '../../platform/stored-text';

/** Keeps in mind that a room was deleted while its bookmark was out of reach. */
export function noteDeletedOffline(room: string): void {
  const key = storageKey();
  if (key) storedText.write(key, JSON.stringify([...new Set([...read(key), bareJid(room)])]));
}

/** The rooms whose bookmarks still have to go. Whoever takes them sees to it. */
export function takeDeletedOffline(): string[] {
  const key = storageKey();
  if (!key) return [];
  const rooms = read(key);
  if (rooms.length > 0) storedText.write(key, null);
  return rooms;
}

function read(key: string): string[] {
  const stored = readStoredJson(storedText, key);
  return Array.isArray(stored) ? stored.filter((room) => typeof room === 'string') : [];
}

function storageKey(): string | null {
  const { jid } = useSession.getState();
  return jid && `orvanta.rooms.deletedOffline.v1:${bareJid(jid)}`;
}
