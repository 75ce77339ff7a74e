/*
 * Checks the order in which a call moves into a cabin: nothing may be hung up before the cabin is
 * open.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { callController } from '../../calls/controller';
import type { CallSession } from '../../calls/types';
import { bareJid } from '../../common/jid';
import { moveCallIntoCabin } from './call-room';
import { cabinDirectory } from './directory';

afterEach(() => vi.restoreAllMocks());

it('goes on with the call when its cabin lets nobody in', async () => {
  const call = { id: 'c', state: 'active' } as CallSession;
  vi.spyOn(callController, 'current', 'get').mockReturnValue(call);
  const hangup = vi.spyOn(callController, 'hangup').mockResolvedValue();
  // The stub opens no cabin, and it is the open cabin's room, not this result, that decides.
  vi.spyOn(cabinDirectory, 'join').mockResolvedValue(false);
  expect(await moveCallIntoCabin('c', bareJid('music-1@groups.household.test'))).toBe(false);
  expect(hangup).not.toHaveBeenCalled();
});
