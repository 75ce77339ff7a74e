import { type BareJid, bareJid, jidLocal } from '../common/jid';
import { oneLine } from '../common/text';
import { currentAccount } from './account';
import { looksLike } from './alike';
import { addressName, shownAddress } from './chat-names';
import { useChatPrefs } from './chat-prefs';
import { findContact } from './contact-list';
import { sharedNick } from './device-nicks';
import { nameAmong } from './namesakes';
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
  if (given) return nameAmong(given, jid, contacts);
  if (contact && contact.name !== jidLocal(jid)) return nameAmong(contact.name, jid, contacts);
  const isAlike = jid ? looksLikeOther(jid, contacts) : false;
  return provenName(contact ? jidLocal(jid) : nick, jid, isAlike);
}

/** Whether an account is called as the user calls somebody else. */
function looksLikeOther(jid: BareJid, contacts: readonly Contact[]): boolean {
  const { get } = useChatPrefs.getState();
  return contacts.some(
    (other) => other.jid !== jid && looksLike(get(other.jid).nickname ?? other.name, jidLocal(jid)),
  );
}

/**
 * The person behind a nick, for somebody who knows neither. Anybody may take any nick, also a
 * relative's name, so it stands behind the address, or behind the word that there is none. The address
 * is whole where its beginning alone would look like somebody else.
 */
export function provenName(
  deviceNick: string,
  jid: BareJid | null | undefined,
  isAlike = false,
): string {
  const nick = oneLine(sharedNick(deviceNick));
  if (!jid) return `кто-то (${nick})`;
  const address = (isAlike ? shownAddress : addressName)(jid, currentAccount().jid);
  return [address, jidLocal(jid)].includes(nick) ? address : `${address} (${nick})`;
}
