import { expect, it } from 'vitest';
import { bareJid } from '../common/jid';
import { useChatPrefs } from './chat-prefs';
import { senderName } from './sender-name';
import type { ChatMessage } from './types';

it('calls the people in a room as the user knows them, whatever nick they take', () => {
  const contacts = [
    { jid: bareJid('boris@household.test'), name: 'Папа' },
    { jid: bareJid('anna@household.test'), name: 'Анна' },
    { jid: bareJid('vera@household.test'), name: 'vera' },
  ];
  useChatPrefs.getState().patch(bareJid('vera@household.test'), { nickname: 'Бабушка' });
  const message = { from: 'r@groups.household.test', mucNick: 'Папа', body: '' } as ChatMessage;
  const name = (sender: Partial<ChatMessage>) => senderName({ ...message, ...sender }, contacts);
  expect(name({ author: 'anna@household.test' })).toBe('Анна');
  expect(name({ author: 'vera@household.test' })).toBe('Бабушка');
  expect(name({ author: 'olga@household.test' })).toBe('olga (Папа)');
  expect(name({ author: 'olga@household.test', mucNick: 'olga' })).toBe('olga');
  expect(name({ author: 'olga@household.test', mucNick: 'olga·x1y2' })).toBe('olga');
  const proven = { authenticatedSender: 'boris@household.test', author: 'anna@household.test' };
  expect(name({ ...proven, mucNick: 'boris' })).toBe('Папа');
});
