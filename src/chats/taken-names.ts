import type { BareJid } from '../common/jid';
import { looksLike } from './alike';
import { useChatPrefs } from './chat-prefs';
import type { Contact } from './types';

/**
 * A word with Russian and Latin letters, as nobody writes who doesn't want to be taken for another, or
 * with Greek ones, which look like both.
 */
const MIXED_WORD =
  /(?![\p{Script=Cyrillic}\p{Script=Latin}\p{Lm}])\p{L}|\p{Script=Cyrillic}\p{Script=Latin}|\p{Script=Latin}\p{Script=Cyrillic}/u;

/** Whether people could take a room that others call so for another chat. */
export function isNameTaken(
  name: string,
  room: string,
  { contacts, jid: account }: { contacts: readonly Contact[]; jid: BareJid | null },
): boolean {
  const { displayName } = useChatPrefs.getState();
  return (
    name.includes(' · ') ||
    MIXED_WORD.test(name) ||
    contacts.some((other) => other.jid !== room && looksLike(displayName(other, account), name))
  );
}
