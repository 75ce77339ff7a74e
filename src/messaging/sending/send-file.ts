import { guessMediaKind } from '../../chats/media-kind';
import { newStanzaId } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { MediaKind } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { timeAtEnd } from '../archive/message-times';
import { sniffImageKind } from '../files/sniff-image';
import { textOutbox } from './outbox';
import type { OutgoingFile, OutgoingMessage } from './outbox-items';
import { holdFile, keepFile, rememberBlobUrl } from './own-files';
import { outboxBubble } from './own-message';
import { markOpenChatRead, type SendResult } from './send';

/** Longer than any name on a disk. What counts most stands at the end. */
const NAME_MAX_LENGTH = 255;
const VIDEO_NOTE_MIN_BYTES = 800;

interface SendFileOptions {
  /** Shows the file as this, whatever its type says. */
  mediaKind?: MediaKind;
  /** Sends a photo as small as a screen needs it. */
  shrinks?: boolean;
}

/**
 * Shows a file in the chat and sends it, sealed, as soon as that is possible. Resolves once the file
 * is kept on the disk, and fails when it can't be kept.
 */
export async function sendFileMessage(
  to: BareJid,
  file: Blob,
  name?: string,
  mime?: string,
  { mediaKind, shrinks }: SendFileOptions = {},
): Promise<SendResult> {
  if (file.size === 0) throw new Failure('file_not_sent', 'Пустой файл');
  const fileName = name || (file instanceof File && file.name) || `file-${Date.now()}`;
  const type = mime || file.type || 'application/octet-stream';
  const kind = mediaKind ?? guessMediaKind('aesgcm://', type, fileName);
  const message = show(to, file, { name: fileName, mime: type, kind, shrinks });
  const keeping = keepFile(message.id, file);
  // Before it is on the disk, because only what is queued is kept there.
  queue(message);
  try {
    await keeping;
  } catch (error) {
    appLog.error('upload', 'file not kept', error);
    useSession.getState().deleteMessageLocal(message.to, message.id, { isForgotten: false });
    throw new Failure((await isReadable(file)) ? 'file_not_kept' : 'file_not_read');
  }
  return 'queued';
}

/** Sends a sticker as what its first bytes say that it is. */
export async function sendStickerMessage(
  to: BareJid,
  sticker: Blob,
  fileName = '',
  mime = sticker.type,
): Promise<SendResult> {
  const { size } = sticker;
  const sniff = await sniffImageKind(sticker, mime);
  appLog.marker('STICKER_SEND', { declared: mime, sniff, size, fileName });
  if (sniff.kind === 'tgs') throw new Failure('sticker_of_telegram');
  const name = /\.[a-z\d]+$/i.test(fileName) ? fileName : `sticker-${Date.now()}.${sniff.ext}`;
  const typed = sticker.type === sniff.mime ? sticker : sticker.slice(0, size, sniff.mime);
  return sendFileMessage(to, typed, name, sniff.mime, { mediaKind: 'sticker' });
}

/** Sends a recording. Nobody can make it again, so whatever goes wrong stands in its message. */
export function sendVideoNoteMessage(to: BareJid, recording: Blob): void {
  const mime = recording.type || 'video/webm';
  const name = `poop-note-${Date.now()}.${mime.includes('mp4') ? 'mp4' : 'webm'}`;
  const message = show(to, recording, { name, mime, kind: 'videonote' });
  if (recording.size < VIDEO_NOTE_MIN_BYTES) {
    const sendError = 'Запись слишком короткая или пустая';
    useSession.getState().patchOwnMessage(message.id, { receipt: 'failed', sendError });
    return;
  }
  holdFile(message.id, recording);
  queue(message);
}

function queue(message: OutgoingMessage): void {
  textOutbox().enqueue(message);
  void textOutbox().flush();
}

/** The own message stands in the chat from the start. */
function show(to: BareJid, file: Blob, about: Omit<OutgoingFile, 'size'>) {
  const { jid, activeJid, addMessage } = useSession.getState();
  if (!jid) throw new Failure('logged_out');
  const message = {
    id: newStanzaId('m'),
    to,
    body: '',
    file: { ...about, name: about.name.slice(-NAME_MAX_LENGTH), size: file.size },
    ts: timeAtEnd(to),
    isAside: activeJid !== to,
  };
  const { mime, kind } = about;
  appLog.info('upload', 'file to send', { id: message.id, to, mime, kind, size: file.size });
  rememberBlobUrl(message.id, URL.createObjectURL(file));
  addMessage(outboxBubble(jid, message, 'sending'));
  markOpenChatRead(to);
  return message;
}

/** A file may have been moved away since it was chosen. */
async function isReadable(file: Blob): Promise<boolean> {
  return file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => true,
      () => false,
    );
}
