import { useChatPrefs } from '../../chats/chat-prefs';
import { type BareJid, bareJid } from '../../common/jid';

/** The person has been invited to the room, and isn't there yet. */
export function noteInvited(room: BareJid, person: BareJid): void {
  setAwaited(room, [...othersThan(room, person), person]);
}

export function noteSeen(room: BareJid, person: string): void {
  const others = othersThan(room, person);
  if (others.length < awaitedIn(room).length) setAwaited(room, others);
}

function awaitedIn(room: BareJid): readonly string[] {
  return useChatPrefs.getState().get(room).awaited ?? [];
}

function othersThan(room: BareJid, person: string): string[] {
  return awaitedIn(room).filter((jid) => jid !== bareJid(person));
}

function setAwaited(room: BareJid, people: string[]): void {
  useChatPrefs.getState().patch(room, { awaited: people.length > 0 ? people : undefined });
}
