import { useMemo } from 'react';
import { currentAccount } from '../../chats/account';
import { useChatPrefs } from '../../chats/chat-prefs';
import { isRoom } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import { type BareJid, bareJid, jidLocal, jidResource } from '../../common/jid';
import { nickColorOf, readableNickColor } from './nick-color-of';

type NameColors = Readonly<Record<string, string>>;

/** What every row of a chat needs to know about it; the same object until one of the facts changes. */
export interface ChatFacts {
  jid: BareJid;
  /** What the user calls the chat. */
  name: string;
  isRoom: boolean;
  ownJid: BareJid;
  /** By the nicks of a room's occupants. */
  occupantColors?: NameColors;
  pickedColors: NameColors;
}

export function useChatFacts(contact: Contact, name: string): ChatFacts {
  const { jid, mucOccupantColors: occupantColors } = contact;
  const isGroup = isRoom(contact);
  const ownJid = useSession(() => currentAccount().jid);
  const pickedColors = useChatPrefs((prefs) => prefs.nickColors);
  return useMemo(
    () => ({ jid, name, isRoom: isGroup, ownJid, occupantColors, pickedColors }),
    [jid, name, isGroup, ownJid, occupantColors, pickedColors],
  );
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
  if (sender === jid && name) return name;
  return jidLocal(sender) || 'сообщение';
}
