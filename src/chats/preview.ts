import { cutText, oneLine } from '../common/text';
import { isHiddenMessage } from './hidden-bodies';
import { type FileKind, fileLabel, shownFileName } from './readable-text';
import { senderName } from './sender-name';
import type { ChatMessage, Contact } from './types';

const PREVIEW_LENGTH = 80;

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
  const author = message.mine ? 'Вы' : senderName(message, contacts);
  return oneLine((author && `${author}: `) + contentOf(message));
}

function contentOf(message: ChatMessage): string {
  const { mediaKind = 'text', body } = message;
  if (mediaKind === 'text') {
    const text = oneLine(cutText(body, PREVIEW_LENGTH));
    return !message.mine && !message.callEvent && OWN_WORDS.test(text.replace(/\p{M}/gu, ''))
      ? `«${text}»`
      : text;
  }
  const name = (mediaKind === 'file' && shownFileName(message)) || fileLabel(mediaKind);
  return `${MARKS[mediaKind]} ${cutText(name, PREVIEW_LENGTH)}`;
}
