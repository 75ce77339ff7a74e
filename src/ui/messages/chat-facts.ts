import { useMemo } from 'react';
import { currentAccount } from '../../chats/account';
import { chatName } from '../../chats/chat-name';
import { useChatPrefs } from '../../chats/chat-prefs';
import { isRoom } from '../../chats/contact-list';
import { useLiveRoom } from '../../chats/live-rooms';
import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import { type BareJid, bareJid, jidResource } from '../../common/jid';
import { nickColorOf, readableNickColor } from './nick-color-of';

/** What every row of a chat needs to know about it; the same object until one of the facts changes. */
export interface ChatFacts {
  jid: BareJid;
  /** What the user calls the chat. */
  name: string;
  isRoom: boolean;
  ownJid: BareJid;
  /** By the nicks of a room's occupants. */
  occupantColors: ReadonlyMap<string, string>;
  pickedColors: Readonly<Record<string, string>>;
}

export function useChatFacts(contact: Contact, name: string): ChatFacts {
  const { jid } = contact;
  const isGroup = isRoom(contact);
  const ownJid = useSession(() => currentAccount().jid);
  const occupantColors = useLiveRoom(jid, ({ colors }) => colors);
  const pickedColors = useChatPrefs((prefs) => prefs.nickColors);
  return useMemo(
    () => ({ jid, name, isRoom: isGroup, ownJid, occupantColors, pickedColors }),
    [jid, name, isGroup, ownJid, occupantColors, pickedColors],
  );
}

/** The colour in which a room shows a name, readable on every look. */
export function nameColor(nick: string, { jid, pickedColors, occupantColors }: ChatFacts): string {
  return readableNickColor(nickColorOf(jid, nick, pickedColors, occupantColors.get(nick)));
}

/** Who is quoted, in words. */
export function replyAuthorLabel(author: string, { ownJid, jid, name, isRoom }: ChatFacts): string {
  if (!author.trim()) return 'сообщение';
  const sender = bareJid(author);
  if (sender === ownJid) return 'Вы';
  const nick = jidResource(author).trim();
  if (isRoom && nick) return nick;
  if (sender === jid && name) return name;
  return chatName(sender) || 'сообщение';
}
