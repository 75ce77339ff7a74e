import { currentAccount } from './account';
import { isStranger } from './contact-list';
import { useSession } from './store';
import type { Contact } from './types';

/** Whether the user neither knows somebody nor has ever written to them. */
export function isUnanswered(contact: Contact): boolean {
  if (!isStranger(contact) || contact.jid === currentAccount().jid) return false;
  return !useSession
    .getState()
    .messagesWith(contact.jid)
    .some(({ mine }) => mine);
}
