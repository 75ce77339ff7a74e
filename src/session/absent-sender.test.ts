import { expect, it } from 'vitest';
import { absentSender } from './absent-sender';
import { NS, xml } from './stanza';
import { useSession } from './store';

const ROOM = 'family@groups.household.test';

it('believes the archive about who wrote, and never the writer', () => {
  const mucOccupants = ['Оля'];
  useSession.setState({ contacts: [{ jid: ROOM, name: 'Семья', kind: 'group', mucOccupants }] });
  const claim = (jid: string) => xml('x', { xmlns: NS.MUC_USER }, xml('item', { jid }));
  const forged = claim('mama@household.test');
  const archived = claim('Papa@household.test/phone');
  const from = (nick: string, ...claims: ReturnType<typeof claim>[]) =>
    absentSender(xml('message', { type: 'groupchat', from: `${ROOM}/${nick}` }, claims));
  expect(from('Оля', forged)).toBeNull();
  expect(from('Папа', forged, archived)).toBe('papa@household.test');
  expect(from('Папа')).toBeNull();
});
