import { useChatPrefs } from '../../chats/chat-prefs';
import { bareJid } from '../../common/jid';

/** The person has been invited to the room, and isn't there yet. */
export function noteInvited(room: string, person: string): void {
  setAwaited(room, [...othersThan(room, person), bareJid(person)]);
}

export function noteSeen(room: string, person: string): void {
  const others = othersThan(room, person);
  if (others.length < awaitedIn(room).length) setAwaited(room, others);
}

function awaitedIn(room: string): readonly string[] {
  return useChatPrefs.getState().get(room).awaited ?? [];
}

function othersThan(room: string, person: string): string[] {
  return awaitedIn(room).filter((jid) => jid !== bareJid(person));
}

function setAwaited(room: string, people: string[]): void {
  useChatPrefs.getState().patch(room, { awaited: people.length > 0 ? people : undefined });
}
