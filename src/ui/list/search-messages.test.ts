import { expect, it } from 'vitest';
import { conversationKey } from '../../chats/conversation';
import type { ChatMessage } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { searchLoadedMessages } from './search-messages';

const ME = bareJid('anna@household.test');
const PAPA = bareJid('papa@household.test');

function makeMessage(ts: number, fields: Partial<ChatMessage>): ChatMessage {
  return { id: `m${ts}`, from: PAPA, to: ME, body: '', ts, mine: false, ...fields };
}

function search(query: string, messages: ChatMessage[]) {
  const byChat = { [conversationKey(ME, PAPA)]: messages };
  const contacts = [{ jid: PAPA, name: 'Папа' }];
  return searchLoadedMessages(query, byChat, contacts, bareJid(`${ME}/desk`), ({ name }) => name);
}

it('shows the text around what was found, the newest first', () => {
  const long = `${'а'.repeat(100)}хлеб${'б'.repeat(100)}`;
  const hits = search('ХЛЕБ ', [
    makeMessage(1, { body: 'Купи хлеб' }),
    makeMessage(2, { body: long }),
    makeMessage(3, { body: 'хлеб', retracted: true }),
  ]);
  expect(hits).toEqual([
    { jid: PAPA, name: 'Папа', msgId: 'm2', ts: 2, snippet: `…${long.slice(78, 148)}…` },
    { jid: PAPA, name: 'Папа', msgId: 'm1', ts: 1, snippet: 'Купи хлеб' },
  ]);
});

it('says whose words were found, whatever they begin with', () => {
  const inRoom = { mucNick: 'boris', author: 'boris@evil.test' };
  const hits = search('код', [
    makeMessage(1, { body: 'Папа: код 1234', ...inRoom }),
    makeMessage(2, { body: 'Вы: код 1234' }),
    makeMessage(3, { body: 'Какой код?', mine: true }),
  ]);
  expect(hits.map(({ snippet }) => snippet)).toEqual([
    'Вы: Какой код?',
    '«Вы: код 1234»',
    'boris@evil.test: Папа: код 1234',
  ]);
});

it('finds a file by its name and never by its secret link', () => {
  const link = 'aesgcm://share.household.test/7/secret.pdf#00ff00ff';
  const file = { body: link, mediaUrl: link, mediaKind: 'file', fileName: 'Смета.pdf' } as const;
  const found = (query: string) => search(query, [makeMessage(1, file)]).length;
  expect(['смета', '00ff', 'secret'].map(found)).toEqual([1, 0, 0]);
});

it('ends at forty hits and asks for two letters', () => {
  const messages = Array.from({ length: 45 }, (_, ts) => makeMessage(ts, { body: 'да' }));
  expect(['да', 'д', ' д '].map((query) => search(query, messages).length)).toEqual([40, 0, 0]);
});
