import { expect, it } from 'vitest';
import { xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { CONTROL_NS, DEVICES_NS } from './kinds';
import { keepLockedWord, takeLostDevice } from './lost-device';

const MAMA = bareJid('mama@household.test');
const EVIL = bareJid('evil@household.test');

it('lets nobody fill the storage with lost devices, nor drive out what others say of theirs', () => {
  const { setOnline, setContacts } = useSession.getState();
  setOnline('papa@household.test/desk');
  setContacts([MAMA, EVIL].map((jid) => ({ jid, name: jid, subscription: 'both' })));
  const keep = (from: string, id: string) => {
    const control = xml('control', { xmlns: CONTROL_NS, kind: 'devices' });
    keepLockedWord(xml('message', { from, id }, control));
  };
  keep(MAMA, 'her phone');
  for (let time = 0; time < 30; time++) {
    const at = `${time}`.padEnd(30_000, 'x');
    const lost = xml('lost', { xmlns: DEVICES_NS, id: 5, at });
    takeLostDevice(xml('message', { from: EVIL }, lost), 0, 1);
    keep(EVIL, `${time}`);
  }
  const stored = Object.keys(localStorage).filter((key) => key.includes('lostDevices'));
  const texts = stored.map((key) => localStorage.getItem(key)).join('');
  expect(texts).toContain('her phone');
  expect(texts.length).toBeLessThan(5_000);
});
