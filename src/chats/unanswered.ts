import { type BareJid, jidDomain } from '../common/jid';
import { currentAccount } from './account';
import { findContact, isStranger } from './contact-list';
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

/**
 * Whether somebody has an account on the user's own server. Not everybody gets one there, so those
 * who write from elsewhere under many addresses must not keep them out.
 */
export function isNeighbour(person: BareJid): boolean {
  return jidDomain(person) === jidDomain(currentAccount().jid);
}

/**
 * Whether a device may say something to a person by itself. That tells that somebody is there, and at
 * which device, so strangers hear nothing before the user's own words.
 */
export function mayHearOfUser(person: BareJid): boolean {
  const contact = findContact(useSession.getState().contacts, person);
  return !isUnanswered(contact ?? { jid: person, name: '' });
}
