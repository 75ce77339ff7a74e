import { useChatPrefs } from '../../chats/chat-prefs';
import { senderName } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';

/** What the user calls the sender of a room's message now. */
export function useSenderName(message: ChatMessage | undefined): string {
  const read = () => (message ? senderName(message, useSession.getState().contacts) : '');
  // Both stores have a say in it.
  useChatPrefs(read);
  return useSession(read);
}
