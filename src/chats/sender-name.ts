import { type BareJid, bareJid, jidLocal } from '../common/jid';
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

/**
 * What the user calls the person behind a nick. Anybody may take any nick, also a relative's name: it
 * says nothing about people whom the user knows, and stands behind the address of all others.
 */
export function personName(
  deviceNick: string,
  jid: BareJid | null | undefined,
  contacts: readonly Contact[],
): string {
  const nick = sharedNick(deviceNick);
  if (!jid) return nick;
  const address = jidLocal(jid);
  return (
    useChatPrefs.getState().get(jid).nickname ||
    findContact(contacts, jid)?.name ||
    (nick === address ? nick : `${address} (${nick})`)
  );
}
