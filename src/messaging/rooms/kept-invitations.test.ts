/*
 * Runs one store of invitations through its age limit, repeats, the limit for one person, the
 * total limit and removal, with each step building on what the earlier ones left.
 */
import { expect, it } from 'vitest';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { keptInvitations } from './kept-invitations';

const DAY_MS = 24 * 3_600_000;

const rooms = () =>
  keptInvitations()
    .all()
    .map(({ room }) => room);

it('keeps the newest invitations, and no more than a few of each person', () => {
  useSession.getState().setOnline('mama@household.test/desk');
  const at = Date.now();
  const invite = (room: string, from: string, sentAt = at) =>
    keptInvitations().keep({ room: bareJid(room), from: bareJid(from), at: sentAt });
  invite('old@groups.household.test', 'papa@household.test', at - 60 * DAY_MS);
  expect(rooms()).toEqual([]);
  invite('family@groups.household.test', 'papa@household.test');
  invite('family@groups.household.test', 'papa@household.test');
  for (let count = 0; count < 60; count++) invite(`${count}@groups.x`, 'stranger@household.test');
  // Eight of the stranger's 60 stay, beside the single one from papa, whose repeat replaced the
  // first.
  expect(rooms()).toHaveLength(9);
  expect(rooms()).toContain('family@groups.household.test');
  for (let count = 0; count < 60; count++) invite('spam@groups.x', `stranger-${count}@x`);
  // The newest 50 of these 60 push out all nine earlier entries, so dropping this one room empties
  // the list.
  expect(rooms()).toHaveLength(50);
  keptInvitations().drop(bareJid('spam@groups.x'));
  expect(rooms()).toEqual([]);
});
