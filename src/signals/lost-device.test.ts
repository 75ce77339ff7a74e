import { expect, it } from 'vitest';
import { NS, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { bytesToBase64 } from '../common/bytes';
import { bareJid } from '../common/jid';
import { deviceTrust } from '../omemo/trust';
import { CONTROL_NS, DEVICES_NS } from './kinds';
import { keepLockedWord, takeLostDevice } from './lost-device';
import { lossesUnderWay, takeSealedControl } from './routes';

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

it('reads a stolen phone no longer because a stolen tablet says that it was lost later', () => {
  const [phone, tablet, computer] = [11, 12, 13];
  const devices = [phone, tablet, computer];
  for (const id of devices) {
    deviceTrust.pinPeerIdentity(MAMA, id, bytesToBase64(new Uint8Array(32).fill(id)));
  }
  deviceTrust.recordRosterBaseline(MAMA, devices);
  const tell = (teller: number, at: number) => {
    const lost = xml('lost', { xmlns: DEVICES_NS, id: phone, at });
    takeLostDevice(xml('message', { from: MAMA }, lost), 0, teller);
  };
  for (const [teller, at] of [
    [tablet, 9e15],
    [computer, 1_000],
    [tablet, 8e15],
  ] as const) {
    tell(teller, at);
  }
  const isRead = (sentAt: number) => deviceTrust.wasSentAwayAfter(sentAt, MAMA, phone);
  expect([500, 2_000].map(isRead)).toEqual([true, false]);
});

it('has nobody’s texts wait for a word in a group that doesn’t say who has written it', () => {
  const room = bareJid('evening@groups.household.test');
  useSession.getState().setContacts([{ jid: room, name: 'Ужин', kind: 'group' }]);
  const control = xml('control', { xmlns: CONTROL_NS, kind: 'devices' });
  const sealed = xml('encrypted', { xmlns: NS.OMEMO });
  const message = { type: 'groupchat', from: `${room}/ghost` };
  expect(takeSealedControl(xml('message', message, sealed, control))).toBe(true);
  expect(lossesUnderWay.size).toBe(0);
});
