import { useMemo } from 'react';
import { bareJid, jidLocal, jidResource } from '../../common/jid';
import { ownValue } from '../../common/record';
import { useChatPrefs } from '../../session/chat-prefs';
import { isRoom } from '../../session/contact-list';
import { useSession } from '../../session/store';
import type { ChatMessage, Contact } from '../../session/types';
import { nickColorOf, readableNickColor } from './nick-color-of';

type NameColors = Readonly<Record<string, string>>;

/** What every row of a chat needs to know about it; the same object until one of the facts changes. */
export interface ChatFacts {
  jid: string;
  /** What the user calls the chat. */
  name: string;
  isRoom: boolean;
  /** Bare JID. */
  ownJid: string;
  /** Real bare JIDs and colours of a room's occupants, by nick. */
  occupantJids?: Readonly<Record<string, string>>;
  occupantColors?: NameColors;
  pickedColors: NameColors;
}

export function useChatFacts(contact: Contact, name: string): ChatFacts {
  const { jid, mucOccupantJids: occupantJids, mucOccupantColors: occupantColors } = contact;
  const isGroup = isRoom(contact);
  const ownJid = useSession((session) => bareJid(session.jid ?? ''));
  const pickedColors = useChatPrefs((prefs) => prefs.nickColors);
  return useMemo(
    () => ({ jid, name, isRoom: isGroup, ownJid, occupantJids, occupantColors, pickedColors }),
    [jid, name, isGroup, ownJid, occupantJids, occupantColors, pickedColors],
  );
}

/** The real address of a message's sender: proven, or of whoever has the nick in the room now. */
export function senderJid(
  { from, mucNick, authenticatedSender }: ChatMessage,
  { occupantJids }: ChatFacts,
): string {
  if (!mucNick) return bareJid(from);
  return authenticatedSender ?? ownValue(occupantJids, mucNick) ?? '';
}

/** The colour in which a room shows a name, readable on every look. */
export function nameColor(nick: string, { jid, pickedColors, occupantColors }: ChatFacts): string {
  return readableNickColor(nickColorOf(jid, nick, pickedColors, occupantColors));
}

/** Who is quoted, in words. */
export function replyAuthorLabel(author: string, { ownJid, jid, name, isRoom }: ChatFacts): string {
  if (!author.trim()) return 'сообщение';
  const sender = bareJid(author);
  if (sender === ownJid) return 'Вы';
  const nick = jidResource(author).trim();
  if (isRoom && nick) return nick;
  if (sender === bareJid(jid) && name) return name;
  return jidLocal(sender) || 'сообщение';
}
