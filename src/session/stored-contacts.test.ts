import { expect, it } from 'vitest';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { flushDelayedWrites } from '../platform/delayed-write';
import { keepContactList } from './stored-contacts';

const ANNA = bareJid('anna@household.test');

it('shows people and groups by their names before the server has told them', () => {
  keepContactList();
  const { setConnecting, setOnline, setContacts, touchContact, reset } = useSession.getState();
  setOnline(`${ANNA}/desk`);
  setContacts([
    { jid: bareJid('mama@household.test'), name: 'Мама', subscription: 'both', circles: ['Семья'] },
    { jid: bareJid('stranger@household.test'), name: 'stranger' },
    { jid: ANNA, name: 'Избранное' },
    { jid: bareJid('dacha@groups.household.test'), name: 'Дача', kind: 'group' },
    { jid: bareJid('left@groups.household.test'), name: 'Пустой', kind: 'group' },
  ]);
  touchContact(bareJid('dacha@groups.household.test'), 'Едем', 1);
  flushDelayedWrites();
  reset();
  setConnecting('papa@household.test');
  expect(useSession.getState().contacts).toEqual([]);
  reset();
  setConnecting(ANNA);
  expect(useSession.getState().contacts).toEqual([
    { jid: 'dacha@groups.household.test', name: 'Дача', kind: 'group', unread: 0 },
    { jid: ANNA, name: 'Избранное', unread: 0 },
    {
      jid: 'mama@household.test',
      name: 'Мама',
      subscription: 'both',
      circles: ['Семья'],
      unread: 0,
    },
  ]);
});
