import { afterEach, expect, it } from 'vitest';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { keepSavedNotes } from './saved-notes';

const ME = bareJid('anna@household.test');

afterEach(() => useSession.getState().reset());

it.each([
  ['no chat', undefined, 'Избранное'],
  ['a chat under the own address', ME, 'Избранное'],
  ['a chat under the own name', 'anna', 'Избранное'],
  ['a chat that the user has named', 'Список покупок', 'Список покупок'],
])('with %s there is one for notes to oneself', (_case, name, expected) => {
  const session = useSession.getState();
  if (name) session.setContacts([{ jid: ME, name }]);
  const stop = keepSavedNotes();
  session.setOnline(`${ME}/desk`);
  expect(useSession.getState().contacts.map((contact) => contact.name)).toEqual([expected]);
  stop();
});
