import { afterEach, expect, it, vi } from 'vitest';
import { installSubstitutes } from '../../bridge/bridge';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { addNotice, dropNotice } from './invite-notices';

const PAPA = bareJid('papa@household.test');
const ROOM = bareJid('music-1@groups.household.test');

afterEach(() => {
  useSession.getState().reset();
  vi.restoreAllMocks();
});

it('tells of an invitation outside the window only whoever looks elsewhere', () => {
  const notifyShow = vi.fn(async () => ({ ok: true }));
  const notifyClose = vi.fn(async () => ({ ok: true }));
  installSubstitutes({ notifyShow, notifyClose });
  useSession.getState().setOnline('anna@household.test/desk');
  useSession.getState().setContacts([{ jid: PAPA, name: 'Папа', subscription: 'both' }]);
  const invite = { v: 1, sender: PAPA, recipient: bareJid('anna@household.test') } as const;
  const focus = vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  addNotice({ ...invite, room: ROOM, name: 'Баня', issuedAt: 0, nonce: 'n1' });
  expect(notifyShow).not.toHaveBeenCalled();
  focus.mockReturnValue(false);
  addNotice({ ...invite, room: ROOM, name: 'Баня', issuedAt: 1, nonce: 'n2' });
  const notice = { title: 'Папа', body: expect.stringContaining('«Баня»'), peerJid: ROOM };
  expect(notifyShow.mock.calls).toEqual([[notice]]);
  dropNotice(ROOM);
  expect(notifyClose).toHaveBeenCalledWith(ROOM);
});
