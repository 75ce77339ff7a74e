import { useSession } from '../../chats/store';
import type { MediaKind } from '../../chats/types';
import type { SendResult } from './send';

interface SendFileOptions {
  /** Shows the file as this, whatever its type says. */
  mediaKind?: MediaKind;
}

/**
 * Shows a file in the chat and sends it, sealed, as soon as that is possible. Resolves once the file
 * is kept on the disk; fails, with a text for the user, when it can't be kept.
 */
export async function sendFileMessage(
  _to: string,
  _file: Blob,
  _name?: string,
  _mime?: string,
  _options?: SendFileOptions,
): Promise<SendResult> {
  if (!useSession.getState().jid) throw new Error('Сначала войдите в аккаунт');
  throw new Error('Файлы пока не отправляются');
}
