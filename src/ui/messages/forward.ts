import { useChatPrefs } from '../../chats/chat-prefs';
import { fileKindOf } from '../../chats/readable-text';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { jidLocal } from '../../common/jid';
import type { MenuItem } from '../../kit/ContextMenu';
import { showError, showToast } from '../../kit/toast';
import { type SendResult, sendChatMessage } from '../../messaging/sending/send';
import { sendFileMessage } from '../../messaging/sending/send-file';
import { fileUrlOf, mediaToFile } from '../media/media-files';
import type { ChatFacts } from './chat-facts';
import { useListState } from './list-state';

const OFFERED_CHATS = 12;

/** The chats that messages can be passed on to, the likeliest first. */
export function forwardMenuItems(chat: ChatFacts, messages: readonly ChatMessage[]): MenuItem[] {
  const { contacts, jid: ownJid } = useSession.getState();
  const { sortContacts, displayName } = useChatPrefs.getState();
  return sortContacts(contacts, ownJid)
    .filter(({ jid }) => jid !== chat.jid)
    .slice(0, OFFERED_CHATS)
    .map((contact) => ({
      id: `fwd-${contact.jid}`,
      label: `↪ ${displayName(contact, ownJid)}`,
      onClick: () => void forwardMessages(contact.jid, messages, chat),
    }));
}

/** One after the other, so that they arrive in order. */
async function forwardMessages(
  target: string,
  messages: readonly ChatMessage[],
  chat: ChatFacts,
): Promise<void> {
  useListState.getState().endSelection();
  const results = new Set<SendResult>();
  for (const message of messages) {
    if (message.retracted) continue;
    try {
      results.add(await forwardMessage(target, message, chat));
    } catch (error) {
      showError(error);
    }
  }
  if (results.has('failed')) showToast('Не переслалось – повтор по значку у сообщения');
  else if (results.has('queued')) {
    const isOnline = useSession.getState().conn === 'online';
    showToast(isOnline ? 'Переслано' : 'Переслано – уйдёт, когда будет связь');
  }
}

/** Sends a copy: a file as a file, a text with the name of whose words it holds. */
async function forwardMessage(
  target: string,
  message: ChatMessage,
  { name }: ChatFacts,
): Promise<SendResult> {
  const { body, mucNick, from } = message;
  const kind = fileKindOf(message);
  const url = kind && fileUrlOf(message);
  if (kind && url) {
    const file = await mediaToFile(url, message);
    return sendFileMessage(target, file, file.name, file.type, { mediaKind: kind });
  }
  const author = `↪ Переслано от ${mucNick || jidLocal(from) || name || 'контакт'}`;
  return sendChatMessage(target, body.trim() ? `${author}:\n${body}` : author);
}
