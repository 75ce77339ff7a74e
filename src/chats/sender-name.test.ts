import { expect, it } from 'vitest';
import { bareJid, jidLocal } from '../common/jid';
import { useChatPrefs } from './chat-prefs';
import { senderName } from './sender-name';
import { useSession } from './store';
import type { ChatMessage } from './types';

it('calls the people in a room as the user knows them, whatever nick they take', () => {
  const contacts = [
    { jid: bareJid('boris@household.test'), name: 'Папа' },
    { jid: bareJid('anna@household.test'), name: 'Анна' },
    { jid: bareJid('vera@household.test'), name: 'vera' },
  ];
  useSession.getState().setOnline('mama@household.test/desk');
  useChatPrefs.getState().patch(bareJid('vera@household.test'), { nickname: 'Бабушка' });
  const message = { from: 'r@groups.household.test', mucNick: 'Папа', body: '' } as ChatMessage;
  const name = (sender: Partial<ChatMessage>) => senderName({ ...message, ...sender }, contacts);
  expect(name({ author: 'anna@household.test' })).toBe('Анна');
  expect(name({ author: 'vera@household.test' })).toBe('Бабушка');
  expect(name({ author: 'olga@household.test' })).toBe('olga (Папа)');
  expect(name({ author: 'olga@household.test', mucNick: 'olga' })).toBe('olga');
  expect(name({ author: 'olga@household.test', mucNick: 'olga·x1y2' })).toBe('olga');
  // An account may be called like somebody else.
  for (const jid of ['папа@household.test', 'бабyшка@household.test']) {
    expect(name({ author: jid, mucNick: jidLocal(jid) })).toMatch(/@household.test$/);
  }
  // Only the own server can tell that somebody is who their address begins with.
  expect(name({ author: 'vera@evil.test', mucNick: 'vera' })).toBe('vera@evil.test');
  expect(name({})).toBe('кто-то (Папа)');
  const proven = { authenticatedSender: 'boris@household.test', author: 'anna@household.test' };
  expect(name({ ...proven, mucNick: 'boris' })).toBe('Папа');
});
