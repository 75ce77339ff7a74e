import { afterEach, expect, it } from 'vitest';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { followUnread } from './badge';

const PEER = bareJid('boris@household.test');

afterEach(() => useSession.getState().reset());

it('shows in the title how much is unread', () => {
  const stop = followUnread();
  const { setContacts, markRead, reset } = useSession.getState();
  const titles = [1, 99, 100].map((unread) => {
    reset();
    setContacts([{ jid: PEER, name: 'Борис', unread }]);
    return document.title;
  });
  expect(titles).toEqual(['(1) Orvanta', '(99) Orvanta', '(99+) Orvanta']);
  markRead(PEER);
  expect(document.title).toBe('Orvanta');
  stop();
});
