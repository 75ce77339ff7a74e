import { expect, it } from 'vitest';
import { bareJid } from '../common/jid';
import { useChatPrefs } from './chat-prefs';
import { noteFirstLook } from './first-look';
import { movedReading } from './moved-reading';
import { useSession } from './store';

const ME = bareJid('mama@household.test');
const PAPA = bareJid('papa@household.test');
const OLYA = bareJid('olya@household.test');

it('goes on with what the user had not read on the last computer', async () => {
  const { setOnline, setContacts, addMessage, markReadUpTo } = useSession.getState();
  setOnline(`${ME}/desk`);
  setContacts([PAPA, OLYA].map((jid) => ({ jid, name: jid })));
  for (const ts of [1, 2, 3]) {
    for (const from of [PAPA, OLYA]) {
      addMessage({ id: `${from} ${ts}`, from, to: ME, body: 'Привет', ts, mine: false });
    }
  }
  markReadUpTo(PAPA, `${PAPA} 1`);
  const unread = () => useSession.getState().contacts.map((contact) => contact.unread);
  const before = unread();
  const moved = await movedReading.read();

  useChatPrefs.setState({ byJid: {} });
  noteFirstLook(true);
  await movedReading.restore(moved);
  expect([...before].sort()).toEqual([2, 3]);
  expect(unread()).toEqual(before);
  await movedReading.restore({ [PAPA]: { ts: 3 }, [OLYA]: 'nonsense' });
  expect(unread()).toEqual(before);
  useSession.getState().reset();
});
