import { create } from 'zustand';
import { whileLoggedIn } from '../../chats/account';
import { bareJid } from '../../common/jid';
import { ownValue, withoutKey } from '../../common/record';

/** "auto" makes photos smaller and lets films play in the chat; "file" sends a document as it is. */
export type AttachMode = 'auto' | 'file';

/** A file that the user has chosen and not sent yet. */
export interface StagedAttachment {
  id: number;
  file: File;
  mode: AttachMode;
  /** A link to what the strip can show of it. */
  previewUrl?: string;
}

type StagedList = readonly StagedAttachment[];

const NOTHING: StagedList = [];
let lastId = 0;

/** By chat. Other chats' files wait there for the user to come back. */
const useStagedByChat = create<Readonly<Record<string, StagedList>>>()(() => ({}));

export function useStaged(chat: string): StagedList {
  return useStagedByChat((staged) => listOf(staged, chat));
}

export function getStaged(chat: string): StagedList {
  return listOf(useStagedByChat.getState(), chat);
}

/** Gives the new ones' ids. */
export function addStaged(chat: string, files: readonly File[], mode: AttachMode): number[] {
  const added = files.map((file) => ({
    id: ++lastId,
    file,
    mode,
    previewUrl: isSeen(file) ? URL.createObjectURL(file) : undefined,
  }));
  replace(chat, [...getStaged(chat), ...added]);
  return added.map(({ id }) => id);
}

/** Takes one file out, or all of them. */
export function removeStaged(chat: string, id?: number): void {
  const isRemoved = (attachment: StagedAttachment) => id === undefined || attachment.id === id;
  const staged = getStaged(chat);
  for (const { previewUrl } of staged.filter(isRemoved)) {
    if (previewUrl) URL.revokeObjectURL(previewUrl);
  }
  replace(
    chat,
    staged.filter((attachment) => !isRemoved(attachment)),
  );
}

export function setStagedMode(chat: string, mode: AttachMode): void {
  replace(
    chat,
    getStaged(chat).map((attachment) => ({ ...attachment, mode })),
  );
}

/** Pictures and films can be looked at, and made smaller; an SVG is a document. */
export function isSeen({ type }: File): boolean {
  return /^(?:image\/(?!svg)|video\/)/.test(type);
}

// The next account must not send what this one has chosen.
whileLoggedIn(() => () => {
  for (const chat of Object.keys(useStagedByChat.getState())) removeStaged(chat);
});

function replace(chat: string, list: StagedList): void {
  const key = bareJid(chat);
  const others = withoutKey(useStagedByChat.getState(), key);
  useStagedByChat.setState(list.length > 0 ? { ...others, [key]: list } : others, true);
}

function listOf(staged: Readonly<Record<string, StagedList>>, chat: string): StagedList {
  return ownValue(staged, bareJid(chat)) ?? NOTHING;
}
