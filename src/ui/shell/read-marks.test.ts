import { afterEach, expect, it, vi } from 'vitest';
import { useReadingPlace } from '../../chats/reading-place';
import { NS } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { useSettings } from '../../platform/settings';
import { connectXmpp, disconnectXmpp } from '../../session/connection';
import { connectPeer, householdAccounts } from '../../session/testing';
import { followOpenChat } from './read-marks';

const MARK_DELAY_MS = 600;

afterEach(async () => {
  await disconnectXmpp();
  useSession.getState().reset();
});

it('tells the sender that a message was read only when somebody has it in view', async () => {
  const { mama, papa } = await householdAccounts();
  const peer = await connectPeer(papa);
  const read: (string | undefined)[] = [];
  peer.on('stanza', (stanza) => {
    const mark = stanza.getChild('displayed', NS.CHAT_MARKERS);
    if (mark) read.push(mark.attrs.id);
  });
  useSettings.setState({ xmppWsUrl: mama.wsUrl, xmppDomain: mama.domain });
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  const stop = followOpenChat();
  await connectXmpp(mama);
  await vi.waitFor(() => expect(useSession.getState().conn).toBe('online'));

  const { setActive, addMessage, setContacts } = useSession.getState();
  setContacts([{ jid: papa.jid, name: 'Папа', subscription: 'both' }]);
  setActive(papa.jid);
  addMessage({ id: 'hello', from: papa.jid, to: mama.jid, body: 'Привет', ts: 1, mine: false });
  await new Promise((resolve) => setTimeout(resolve, 2 * MARK_DELAY_MS));
  expect(useSession.getState().totalUnread()).toBe(1);

  hasFocus.mockReturnValue(true);
  window.dispatchEvent(new Event('focus'));
  expect(useSession.getState().totalUnread()).toBe(0);
  await vi.waitFor(() => expect(read).toEqual(['hello']), { timeout: 15_000 });

  // Whoever reads older messages has seen some of the new ones, and the sender hears of none yet.
  useReadingPlace.setState({ seesNewest: false, lastSeen: 'hello' });
  for (const [at, id] of ['keys', 'now'].entries()) {
    addMessage({ id, from: papa.jid, to: mama.jid, body: 'Где ключи?', ts: 2 + at, mine: false });
  }
  useReadingPlace.setState({ lastSeen: 'keys' });
  expect(useSession.getState().totalUnread()).toBe(1);
  await new Promise((resolve) => setTimeout(resolve, 2 * MARK_DELAY_MS));
  expect(read).toEqual(['hello']);
  useReadingPlace.setState({ seesNewest: true });
  expect(useSession.getState().totalUnread()).toBe(0);
  await vi.waitFor(() => expect(read).toEqual(['hello', 'now']), { timeout: 15_000 });

  // The archive's page may come long after the chat was opened.
  const { setMamLoading } = useSession.getState();
  setMamLoading(papa.jid, true);
  const missed = { id: 'missed', from: papa.jid, to: mama.jid, body: 'Нашёл', ts: 4, mine: false };
  addMessage(missed);
  setMamLoading(papa.jid, false);
  await vi.waitFor(() => expect(read.at(-1)).toBe('missed'), { timeout: 15_000 });

  // What its writer has deleted since is gone over there, and so would be whatever was said of it.
  useReadingPlace.setState({ seesNewest: false, lastSeen: 'missed' });
  for (const [at, id] of ['last', 'oops'].entries()) {
    addMessage({ id, from: papa.jid, to: mama.jid, body: 'Еду', ts: 5 + at, mine: false });
  }
  useSession.getState().markMessageRetracted(papa.jid, 'oops');
  useReadingPlace.setState({ seesNewest: true });
  await vi.waitFor(() => expect(read.at(-1)).toBe('last'), { timeout: 15_000 });
  stop();
  await peer.stop();
});
