import { findContact } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { previewOf } from '../../chats/preview';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { type BareJid, jidLocal } from '../../common/jid';
import { sendTarget } from '../sending/send-target';

/** A chat with a past stands on the list, even before the server has told who is who. */
export function showOnList(peer: BareJid, last: ChatMessage, isLast = false): void {
  const { contacts, touchContact, setContacts } = useSession.getState();
  if (isCabinJid(peer)) return;
  const preview = previewOf(last, contacts);
  if (findContact(contacts, peer)) {
    touchContact(peer, preview, last.ts, isLast);
    return;
  }
  const kind = sendTarget(peer).isGroup ? 'group' : undefined;
  setContacts([{ jid: peer, name: jidLocal(peer), kind, lastPreview: preview, lastTs: last.ts }]);
}
