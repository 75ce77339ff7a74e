import { sameBareJid } from '../../chats/chat-names';
import { useChatPrefs } from '../../chats/chat-prefs';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { jidLocal } from '../../common/jid';
import type { MenuItem } from '../../kit/ContextMenu';
import { showToast } from '../../kit/toast';
import { sendChatMessage } from '../../messaging/sending/send';
import type { ChatFacts } from './chat-facts';
import { showError } from './react-to';

const OFFERED_CHATS = 12;

/** The chats that a message can be passed on to, the likeliest first. */
export function forwardMenuItems(chat: ChatFacts, message: ChatMessage): MenuItem[] {
  const { contacts, jid: ownJid } = useSession.getState();
  const { sortContacts, displayName } = useChatPrefs.getState();
  return sortContacts(contacts, ownJid)
    .filter(({ jid }) => !sameBareJid(jid, chat.jid))
    .slice(0, OFFERED_CHATS)
    .map((contact) => ({
      id: `fwd-${contact.jid}`,
      label: `↪ ${displayName(contact, ownJid)}`,
      onClick: () => void forwardMessage(contact.jid, message, chat),
    }));
}

/** Sends a copy of a text and says whose words they are. */
async function forwardMessage(
  target: string,
  { body, mucNick, from }: ChatMessage,
  { name }: ChatFacts,
): Promise<void> {
  const author = `↪ Переслано от ${mucNick || jidLocal(from) || name || 'контакт'}`;
  try {
    const result = await sendChatMessage(target, body.trim() ? `${author}:\n${body}` : author);
    if (result === 'queued') showToast('Переслано – уйдёт, когда будет связь');
    if (result === 'failed') showToast('Не переслалось – повтор по значку у сообщения');
  } catch (error) {
    showError(error);
  }
}
