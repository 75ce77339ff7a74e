import { expect, it } from 'vitest';
import { bareJid } from '../../common/jid';
import { roomPeople } from './room-people';

it('takes nobody for present because somebody else has their nick', () => {
  const anna = bareJid('anna@household.test');
  const papa = bareJid('papa@household.test');
  const olya = bareJid('olya@household.test');
  const room = {
    jid: bareJid('family@groups.household.test'),
    name: 'Семья',
    mucNick: 'anna',
    mucMembers: [anna, papa, olya].map((jid) => ({ jid, affiliation: 'member' as const })),
  };
  const occupants = new Map([
    ['anna', anna],
    ['papa', olya],
  ]);
  const present = roomPeople(room, occupants, anna).filter(({ isOnline }) => isOnline);
  expect(present.map(({ jid }) => jid)).toEqual([anna, olya]);
});
