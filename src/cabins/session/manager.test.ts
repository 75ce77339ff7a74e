import { afterEach, expect, it, vi } from 'vitest';
import { roomCallManager } from '../../calls/group/manager';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { markMucSendReady } from '../../messaging/rooms/standing';
import { dropLeftCabin } from '../directory/forget';
import { musicRoomManager } from './manager';

const ATTIC = bareJid('music-attic@groups.household.test');
const KITCHEN = bareJid('music-kitchen@groups.household.test');

afterEach(async () => {
  await musicRoomManager.close();
  vi.restoreAllMocks();
  useSession.getState().reset();
});

it('returns to the music of the open cabin when the one it came from is gone', async () => {
  const session = useSession.getState();
  session.setOnline('anna@household.test/desk');
  session.setContacts([ATTIC, KITCHEN].map((jid) => ({ jid, name: 'Каюта', kind: 'group' })));
  for (const room of [ATTIC, KITCHEN]) {
    session.setMucJoined(room, true);
    markMucSendReady(room);
  }
  vi.spyOn(roomCallManager, 'busyElsewhere').mockReturnValue(true);
  musicRoomManager.open(ATTIC);
  void musicRoomManager.hostCabin(KITCHEN).catch(() => {});
  await vi.waitFor(() => expect(musicRoomManager.music?.room).toBe(KITCHEN));

  await dropLeftCabin(KITCHEN);
  expect(musicRoomManager.activeRoom).toBe(ATTIC);
  expect(musicRoomManager.music?.room).toBe(ATTIC);
});
