/*
 * Makes, changes and reads chat folders without altering the lists passed in. withChat and
 * withoutChat give back the same folder when there is nothing to do, and changeFolder then gives
 * back the same list, so a caller can tell by identity that nothing changed.
 */
import { type BareJid, bareJid } from '../common/jid';
import { isRecord } from '../common/record';
import { randomBase36 } from './stanza';
import type { ChatFolder } from './types';

type Folders = readonly ChatFolder[];

const UNNAMED_FOLDER = 'Папка';

/**
 * The order is one above the highest so far: 1 and 4 give 5, an empty list gives 1. A blank name
 * falls back to the default.
 */
export function newFolder(folders: Folders, name: string): ChatFolder {
  return {
    id: newFolderId('fld'),
    name: name.trim() || UNNAMED_FOLDER,
    jids: [],
    order: Math.max(0, ...folders.map((folder) => folder.order || 0)) + 1,
  };
}

/** The folders with one of them changed; a change to the same values leaves the list as it was. */
export function changeFolder(
  folders: Folders,
  id: string,
  change: (folder: ChatFolder) => ChatFolder,
): Folders {
  const changed = folders.map((folder) => (folder.id === id ? change(folder) : folder));
  return changed.every((folder, index) => folder === folders[index]) ? folders : changed;
}

export function withChat(folder: ChatFolder, jid: BareJid): ChatFolder {
  if (!jid || folder.jids.includes(jid)) return folder;
  return { ...folder, jids: [...folder.jids, jid] };
}

export function withoutChat(folder: ChatFolder, jid: BareJid): ChatFolder {
  if (!folder.jids.includes(jid)) return folder;
  return { ...folder, jids: folder.jids.filter((other) => other !== jid) };
}

/** Takes the folders that can be used from a stored list. */
export function readFolders(stored: unknown): ChatFolder[] {
  if (!Array.isArray(stored)) return [];
  return stored.flatMap((folder: unknown, index) => {
    // An entry without id or name is dropped, but the others keep their index: the second still
    // gets order 2 if it has none stored.
    if (!isRecord(folder) || !folder.id || !folder.name) return [];
    const jids = Array.isArray(folder.jids) ? folder.jids : [];
    return {
      id: String(folder.id),
      name: String(folder.name),
      jids: jids.map((jid) => bareJid(String(jid ?? ''))).filter(Boolean),
      order: typeof folder.order === 'number' ? folder.order : index + 1,
    };
  });
}

function newFolderId(prefix: string): string {
  // The random part keeps two folders apart that are made in the same millisecond.
  return `${prefix}-${Date.now().toString(36)}-${randomBase36(5)}`;
}
