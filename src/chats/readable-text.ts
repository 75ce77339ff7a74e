import { oneLine } from '../common/text';
import { mediaOfText } from './media-kind';
import type { ChatMessage, MediaKind } from './types';

export type FileKind = Exclude<MediaKind, 'text'>;

/** What the content of a message is read from; a quote offers only its text. */
type Content = Pick<ChatMessage, 'body'> & Partial<ChatMessage>;

const FILE_LABELS: Readonly<Record<FileKind, string>> = {
  image: 'Фото',
  video: 'Видео',
  audio: 'Голосовое',
  file: 'Файл',
  sticker: 'Стикер',
  videonote: 'Кака',
};

const PLAIN_TYPES = /^(text\/|application\/octet-stream$)/i;
/** Names that a client made up: they say nothing to people, unless the file is something else. */
const MADE_UP_NAMES =
  /^(voice|sticker|poop-note|video-?note)-.*\.(webm|og[ga]|mp[34]|m4a|aac|wav|mov|webp|png|gif|jpe?g)$/i;

/**
 * What a person reads in a message: its text, or of a file the label, the name and the caption.
 * Never a file's link, which holds the key. Quotes, answers and every search go by this.
 */
export function readableText(message: Content): string {
  const kind = fileKindOf(message);
  if (!kind) return message.body || message.mediaUrl || '';
  const parts = [fileLabel(kind), shownFileName(message), captionOf(message)];
  return parts.filter(Boolean).join(' · ');
}

/** The kind of file that a message shows, or null for a text. */
export function fileKindOf(message: Content): FileKind | null {
  // Messages of older versions have no kind, and neither has a quote.
  const kind = message.mediaKind ?? mediaOfText(message.body).mediaKind ?? 'text';
  return kind === 'text' || isPlainLinkFile(message) ? null : kind;
}

export function fileLabel(kind: FileKind): string {
  return FILE_LABELS[kind];
}

export function shownFileName({ fileName = '' }: Content): string {
  return MADE_UP_NAMES.test(fileName) ? '' : oneLine(fileName);
}

/** The words that came with a file. */
export function captionOf({ body }: Content): string {
  return /^(https?:|aesgcm:)/i.test(body.trim()) ? '' : body.trim();
}

/** A web page that its sender declared as a file: it is read, and opened, as a link. */
function isPlainLinkFile({ mediaKind, mediaUrl, body, fileSize = 0, mime }: Content) {
  return (
    mediaKind === 'file' &&
    /^https?:\/\//i.test((mediaUrl || body).trim()) &&
    fileSize <= 0 &&
    (!mime || PLAIN_TYPES.test(mime))
  );
}
