import { useChatPrefs } from '../../session/chat-prefs';
import { senderName } from '../../session/sender-name';
import { useSession } from '../../session/store';
import type { ChatMessage } from '../../session/types';

/** What the user calls the sender of a room's message now. */
export function useSenderName(message: ChatMessage | undefined): string {
  const read = () => (message ? senderName(message, useSession.getState().contacts) : '');
  // Both stores have a say in it.
  useChatPrefs(read);
  return useSession(read);
}
