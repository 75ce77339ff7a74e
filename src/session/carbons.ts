import { NS, type XmlElement } from '../chats/stanza';
import { bareJid } from '../common/jid';

export interface CarbonUnwrap {
  /** The message that another device of the account received or sent. */
  message: XmlElement;
  direction: 'received' | 'sent';
}

/**
 * Takes the message out of a carbon. Anyone can build a stanza that looks like one, so it counts
 * only from the own account and only for the own account's messages.
 */
export function unwrapCarbon(message: XmlElement, ownJid: string | null): CarbonUnwrap | null {
  const me = bareJid(ownJid ?? '');
  const received = message.getChild('received', NS.CARBONS);
  const sent = message.getChild('sent', NS.CARBONS);
  const wrapper = received ?? sent;
  const { from, to } = message.attrs;
  if (!me || !wrapper || (received && sent)) return null;
  if (from?.toLowerCase() !== me || (to && bareJid(to) !== me)) return null;

  const inner = wrapper.getChild('forwarded', NS.FORWARD)?.getChild('message');
  const ownSide = sent ? inner?.attrs.from : inner?.attrs.to;
  if (!inner || bareJid(ownSide ?? '') !== me) return null;
  return { message: inner, direction: sent ? 'sent' : 'received' };
}
