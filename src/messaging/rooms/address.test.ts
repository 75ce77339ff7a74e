import { afterEach, expect, it } from 'vitest';
import { setDomain } from '../../session/runtime';
import { isLikelyMucJid } from './address';

afterEach(() => setDomain(null));

it('takes nobody for a room because a household calls its server so', () => {
  setDomain('Conference-Family.test');
  const rooms = ['groups.conference-family.test', 'muc.x.test', 'conference.x.test'];
  const homes = ['conference-family.test', 'ourgroups.test', 'x.test'];
  const taken = [...rooms, ...homes].filter((domain) => isLikelyMucJid(`papa@${domain}/phone`));
  expect(taken).toEqual(rooms);
});
