import { findContact } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';

/** Leads from the cabins to a chat, their own or a person's. The talk goes on meanwhile. */
export function openChat(chat: BareJid): void {
  const session = useSession.getState();
  session.setActive(chat);
  const isNew = !findContact(useSession.getState().contacts, chat);
  if (isNew && !isCabinJid(chat)) session.touchContact(chat, '', serverNow());
  window.dispatchEvent(new Event('orvanta-hide-rooms'));
}

/** How many messages wait in a cabin's chat. */
export function useUnreadIn(room: BareJid): number {
  return useSession(({ contacts }) => findContact(contacts, room)?.unread ?? 0);
}
