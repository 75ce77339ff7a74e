import { currentAccount } from '../../chats/account';
import { addressName } from '../../chats/chat-names';
import { fileKindOf } from '../../chats/readable-text';
import { provenName, senderJid } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { showError, showToast } from '../../kit/toast';
import { type SendResult, sendChatMessage } from '../../messaging/sending/send';
import { sendFileMessage } from '../../messaging/sending/send-file';
import { factsOf, fileUrlOf, mediaToFile } from '../media/media-files';
import { useListState } from '../parts/list-state';

/** Sends copies, one after the other, so that they arrive in order. */
export async function forwardMessages(
  target: BareJid,
  messages: readonly ChatMessage[],
): Promise<void> {
  useListState.getState().endSelection();
  const account = currentAccount();
  const results = new Set<SendResult>();
  for (const message of messages) {
    if (message.retracted) continue;
    try {
      const sendTo = await copyMessage(message);
      // A film may take so long that somebody else has logged in.
      if (!account.isCurrent()) return;
      results.add(await sendTo(target));
    } catch (error) {
      if (!account.isCurrent()) return;
      showError(error);
    }
  }
  if (results.has('failed')) showToast('Не переслалось – повтор по значку у сообщения');
  else if (results.has('queued')) {
    const isOnline = useSession.getState().conn === 'online';
    showToast(isOnline ? 'Переслано' : 'Переслано – уйдёт, когда будет связь');
  }
}

/** A copy to be sent: of a file the file, of a text its words and whose they are. */
async function copyMessage(
  message: ChatMessage,
): Promise<(target: BareJid) => Promise<SendResult>> {
  const { body, mucNick, mine } = message;
  const mediaKind = fileKindOf(message);
  const url = mediaKind && fileUrlOf(message);
  if (mediaKind && url) {
    const file = await mediaToFile(url, factsOf(message));
    return (target) => sendFileMessage(target, file, file.name, file.type, { mediaKind });
  }
  const { jid: me } = currentAccount();
  const sender = mine ? me : senderJid(message);
  // Not what the user calls them, which may be nobody else's business.
  const author = mucNick ? provenName(mucNick, sender) : addressName(sender, me);
  const line = `↪ Переслано от ${author}`;
  return (target) => sendChatMessage(target, body.trim() ? `${line}:\n${body}` : line);
}
