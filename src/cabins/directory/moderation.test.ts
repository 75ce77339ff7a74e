import { afterEach, expect, it, vi } from 'vitest';
import { roomCallManager } from '../../calls/group/manager';
import { xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { musicRoomManager } from '../session/manager';
import { takeMuteRequest } from './moderation';

const ATTIC = bareJid('music-attic@groups.household.test');

afterEach(() => {
  vi.restoreAllMocks();
  useSession.getState().reset();
});

it('is silenced by a request to this device, and not by one to the whole cabin', () => {
  const session = useSession.getState();
  session.setOnline('anna@household.test/desk');
  session.setContacts([{ jid: ATTIC, name: 'Чердак', kind: 'group', mucNick: 'anna' }]);
  session.setMucOccupant(ATTIC, 'papa', true, bareJid('papa@household.test'));
  vi.spyOn(musicRoomManager, 'activeRoom', 'get').mockReturnValue(ATTIC);
  vi.spyOn(roomCallManager, 'activeRoom', 'get').mockReturnValue(ATTIC);
  vi.spyOn(roomCallManager, 'isMicOn').mockReturnValue(true);
  const setMicOn = vi.spyOn(musicRoomManager, 'setMicOn').mockReturnValue();

  takeMuteRequest(xml('message', { type: 'groupchat', from: `${ATTIC}/papa` }));
  expect(setMicOn).not.toHaveBeenCalled();
  takeMuteRequest(xml('message', { type: 'chat', from: `${ATTIC}/papa` }));
  expect(setMicOn).toHaveBeenCalledExactlyOnceWith(false);
});
