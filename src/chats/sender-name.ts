import { type BareJid, bareJid, jidLocal } from '../common/jid';
import { oneLine } from '../common/text';
import { currentAccount } from './account';
import { addressName } from './chat-names';
import { useChatPrefs } from './chat-prefs';
import { findContact } from './contact-list';
import { sharedNick } from './device-nicks';
import type { ChatMessage, Contact } from './types';

/** Who wrote a message, or nothing where the room didn't tell it. */
export function senderJid({ from, mucNick, authenticatedSender, author }: ChatMessage): BareJid {
  return bareJid(mucNick ? (authenticatedSender ?? author ?? '') : from);
}

/** What the user calls the sender of a room's message; nothing when the room itself has spoken. */
export function senderName(message: ChatMessage, contacts: readonly Contact[]): string {
  return message.mucNick ? personName(message.mucNick, senderJid(message), contacts) : '';
}

/** What the user calls the person behind a nick. */
export function personName(
  nick: string,
  jid: BareJid | null | undefined,
  contacts: readonly Contact[],
): string {
  const contact = jid && findContact(contacts, jid);
  const given = jid && useChatPrefs.getState().get(jid).nickname;
  if (given) return given;
  if (!contact) return provenName(nick, jid);
  return contact.name === jidLocal(jid) ? provenName(jidLocal(jid), jid) : contact.name;
}

/**
 * The person behind a nick, for somebody who knows neither. Anybody may take any nick, also a
 * relative's name, so it stands behind the address, or behind the word that there is none.
 */
export function provenName(deviceNick: string, jid: BareJid | null | undefined): string {
  const nick = oneLine(sharedNick(deviceNick));
  if (!jid) return `кто-то (${nick})`;
  const address = addressName(jid, currentAccount().jid);
  return [address, jidLocal(jid)].includes(nick) ? address : `${address} (${nick})`;
}
