import { cutText } from '../common/text';
import { isHiddenMessage } from './hidden-bodies';
import type { ChatMessage } from './types';

const PREVIEW_LENGTH = 80;

/** The chat list's line about a message. */
export function previewOf(message: ChatMessage): string {
  if (isHiddenMessage(message)) return '';
  if (message.retracted) return '🗑 Сообщение удалено';
  if (message.omemoError) return '🔒 Не удалось расшифровать';
  const author = message.mine ? 'Вы: ' : message.mucNick ? `${message.mucNick}: ` : '';
  return author + contentOf(message);
}

function contentOf({ mediaKind, fileName, body }: ChatMessage): string {
  switch (mediaKind) {
    case 'sticker':
      return '🎟 Стикер';
    case 'videonote':
      return '💩 Кака';
    case 'image':
      return '🖼 Фото';
    case 'video':
      return '🎬 Видео';
    case 'audio':
      return '🎤 Голосовое';
    case 'file':
      return `📎 ${fileName || 'Файл'}`;
    default:
      return cutText(body, PREVIEW_LENGTH);
  }
}
