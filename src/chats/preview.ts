import { cutText, oneLine } from '../common/text';
import { isHiddenMessage } from './hidden-bodies';
import { type FileKind, fileLabel, shownFileName } from './readable-text';
import { senderName } from './sender-name';
import type { ChatMessage, Contact } from './types';

const PREVIEW_LENGTH = 80;

/** Stands for words that somebody may have written on a device that was stolen. */
export const FROM_REFUSED = 'Пришло с устройства, которому вы не доверяете.';

const MARKS: Readonly<Record<FileKind, string>> = {
  image: '🖼',
  video: '🎬',
  audio: '🎤',
  file: '📎',
  sticker: '🎟',
  videonote: '💩',
};

/** Letters that no Russian or English word has: many look like one that they have. */
const FOREIGN = String.raw`(?![a-zа-яё])\p{L}`;
/** How the list itself speaks of files, calls and the user's own words, however "Вы:" is spelt. */
const OWN_WORDS = new RegExp(
  `^(?:(?:[вb8]|${FOREIGN})(?:ы|[ьb]?(?:[il1|]|${FOREIGN})) ?[:：∶꞉։׃܃ːˑ᛬⁚ꓽ︓﹕]|` +
    `(?:[^:]{1,40}: )?(?:${Object.values(MARKS).join('|')}|🔒|🗑|📞))`,
  'iu',
);

/** The chat list's line about a message. */
export function previewOf(message: ChatMessage, contacts: readonly Contact[]): string {
  if (isHiddenMessage(message)) return '';
  if (message.retracted) return '🗑 Сообщение удалено';
  // What stands there tells why.
  if (message.lock) return cutText(message.body, PREVIEW_LENGTH);
  if (message.omemoError) return '🔒 Не удалось расшифровать';
  return saidBy(message, contacts, message.isFromRefused ? FROM_REFUSED : contentOf(message));
}

/** Some words of a message, behind whose they are. No text can pass for that. */
export function saidBy(message: ChatMessage, contacts: readonly Contact[], words: string): string {
  const { mine, callEvent, mediaKind = 'text' } = message;
  const text = oneLine(words);
  const author = mine ? 'Вы' : senderName(message, contacts);
  const isTyped = !mine && !callEvent && mediaKind === 'text';
  const isLikeOurs = isTyped && OWN_WORDS.test(text.replace(/\p{M}/gu, ''));
  return oneLine((author && `${author}: `) + (isLikeOurs ? `«${text}»` : text));
}

function contentOf(message: ChatMessage): string {
  const { mediaKind = 'text', body } = message;
  if (mediaKind === 'text') return cutText(body, PREVIEW_LENGTH);
  const name = (mediaKind === 'file' && shownFileName(message)) || fileLabel(mediaKind);
  return `${MARKS[mediaKind]} ${cutText(name, PREVIEW_LENGTH)}`;
}
