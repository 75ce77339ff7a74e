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

/**
 * How the list itself speaks of files, calls and the user's own words. "Вы" can be spelt with letters
 * of other alphabets.
 */
const OWN_WORDS =
  /^(?:[вbβ8](?:ы|[ьb][il1ı|і]) ?[:：∶꞉]|(?:[^:]{1,40}: )?(?:🖼|🎬|🎤|📎|🎟|💩|🔒|🗑|📞))/iu;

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
    return !message.mine && !message.callEvent && OWN_WORDS.test(text) ? `«${text}»` : text;
  }
  const name = (mediaKind === 'file' && shownFileName(message)) || fileLabel(mediaKind);
  return `${MARKS[mediaKind]} ${cutText(name, PREVIEW_LENGTH)}`;
}
