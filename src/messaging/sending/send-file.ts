import { guessMediaKind } from '../../chats/media-kind';
import { newStanzaId } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { MediaKind } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { timeAtEnd } from '../archive/message-times';
import { queueMessage } from './outbox';
import type { OutgoingMessage } from './outbox-items';
import { keepFile, rememberBlobUrl } from './own-files';
import { outboxBubble } from './own-message';
import { markOpenChatRead, type SendResult } from './send';

/** Longer than any name on a disk. What counts most stands at the end. */
const NAME_MAX_LENGTH = 255;

interface SendFileOptions {
  /** Shows the file as this, whatever its type says. */
  mediaKind?: MediaKind;
}

/**
 * Shows a file in the chat and sends it, sealed, as soon as that is possible. Resolves once the file
 * is kept on the disk; fails, with a text for the user, when it can't be kept.
 */
export async function sendFileMessage(
  to: string,
  file: Blob,
  name?: string,
  mime?: string,
  { mediaKind }: SendFileOptions = {},
): Promise<SendResult> {
  const { jid, addMessage, deleteMessageLocal } = useSession.getState();
  if (!jid) throw new Failure('logged_out');
  if (file.size === 0) throw new Failure('file_not_sent', 'Пустой файл');
  const chat = bareJid(to);
  const fileName = name || (file instanceof File && file.name) || `file-${Date.now()}`;
  const type = mime || file.type || 'application/octet-stream';
  const message: OutgoingMessage = {
    id: newStanzaId('m'),
    to: chat,
    body: '',
    file: {
      name: fileName.slice(-NAME_MAX_LENGTH),
      mime: type,
      kind: mediaKind ?? guessMediaKind('aesgcm://', type, fileName),
      size: file.size,
    },
    ts: timeAtEnd(chat),
  };
  const { id } = message;
  appLog.info('upload', 'sendFileMessage start', { id, to: chat, type, size: file.size });
  // The queue comes first: only what it names is kept.
  rememberBlobUrl(id, URL.createObjectURL(file));
  addMessage(outboxBubble(jid, message, 'sending'));
  const keeping = keepFile(id, file);
  queueMessage(message);
  markOpenChatRead(chat);
  try {
    await keeping;
  } catch (error) {
    appLog.error('upload', 'file not kept', error);
    deleteMessageLocal(chat, id, { isForgotten: false });
    throw new Failure('file_not_kept');
  }
  return 'queued';
}
