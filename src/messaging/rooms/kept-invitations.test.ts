import { expect, it } from 'vitest';
import { dropInvitations, keepInvitation, keptInvitations } from './kept-invitations';

const MAMA = 'mama@household.test';
const DAY_MS = 24 * 3_600_000;

const rooms = () => keptInvitations(MAMA).map(({ room }) => room);

it('keeps the newest invitations, and no more than a few of each person', () => {
  const at = Date.now();
  const invite = (room: string, from: string, sentAt = at) =>
    keepInvitation(MAMA, { room, from, at: sentAt });
  invite('old@groups.household.test', 'papa@household.test', at - 60 * DAY_MS);
  expect(rooms()).toEqual([]);
  invite('family@groups.household.test', 'papa@household.test');
  invite('family@groups.household.test', 'papa@household.test');
  for (let count = 0; count < 60; count++) invite(`${count}@groups.x`, 'stranger@household.test');
  expect(rooms()).toHaveLength(9);
  expect(rooms()).toContain('family@groups.household.test');
  for (let count = 0; count < 60; count++) invite('spam@groups.x', `stranger-${count}@x`);
  expect(rooms()).toHaveLength(50);
  dropInvitations(MAMA, 'spam@groups.x');
  expect(rooms()).toEqual([]);
});
