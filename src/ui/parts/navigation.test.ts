import { beforeEach, expect, it } from 'vitest';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { shouldKickReconnect } from '../shell/return-kick';
import { followWindowEvents, pressScreen } from '../shell/window-events';
import { isListAway, shownListWidth, useNavigation } from './navigation';

const initial = useNavigation.getInitialState();

beforeEach(() => useNavigation.setState(initial, true));

it('keeps a way to the chats in every window', () => {
  const isAway = (hasChat: boolean) => isListAway(useNavigation.getState(), hasChat);
  useNavigation.setState({ windowWidth: 815 });
  expect([isAway(false), isAway(true)]).toEqual([false, true]);
  useNavigation.getState().toggleRail();
  expect(isAway(true)).toBe(false);
  useNavigation.setState({ windowWidth: 720 });
  expect(isAway(true)).toBe(true);

  useSession.setState({ activeJid: bareJid('papa@household.test') });
  const seen = [1, 2].map(() => {
    useNavigation.getState().toggleList();
    return isAway(true);
  });
  expect([...seen, isAway(false)]).toEqual([false, true, false]);

  useNavigation.setState({ windowWidth: 1180 });
  useNavigation.getState().toggleList();
  expect([isAway(true), isAway(false)]).toEqual([true, false]);
  pressScreen('chats');
  expect(isAway(true)).toBe(false);
  useSession.getState().reset();
  // What isn't a chat has the room of one.
  useNavigation.setState({ ...initial, screen: 'rooms', windowWidth: 600 });
  expect(isAway(false)).toBe(true);
});

it('never lets a wide list push itself out of the window', () => {
  useNavigation.setState({ windowWidth: 950, listWidth: 460 });
  const state = useNavigation.getState();
  expect([shownListWidth(state), isListAway(state, true)]).toEqual([414, false]);
});

it('opens only screens that exist', () => {
  const stop = followWindowEvents();
  const ask = (detail: unknown) => {
    window.dispatchEvent(new CustomEvent('orvanta-open-screen', { detail }));
    return useNavigation.getState().screen;
  };
  expect(['services', 'nowhere', 'rooms'].map(ask)).toEqual(['services', 'services', 'rooms']);
  expect(useNavigation.getState().screenBeforeRooms).toBe('services');
  window.dispatchEvent(new Event('orvanta-hide-rooms'));
  expect(useNavigation.getState().screen).toBe('chats');
  stop();
});

it('stays on the page when a file is dropped, and lets texts be dropped', () => {
  const stop = followWindowEvents();
  const drop = (content: File | string) => {
    const dataTransfer = new DataTransfer();
    if (content instanceof File) dataTransfer.items.add(content);
    else dataTransfer.items.add(content, 'text/plain');
    const event = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer });
    document.body.dispatchEvent(event);
    return event.defaultPrevented;
  };
  expect([drop(new File(['x'], 'Дача.pdf')), drop('Привет')]).toEqual([true, false]);
  stop();
});

it('hurries a reconnect when the user or the computer comes back', () => {
  const facts = {
    source: 'resume',
    visibility: 'hidden',
    jid: bareJid('anna@household.test'),
    conn: 'reconnecting',
    wasOnline: true,
    now: 100_000,
    lastKick: 0,
  } as const;
  const answers = [
    {},
    { source: 'visible' },
    { source: 'visible', visibility: 'visible' },
    { jid: null },
    { conn: 'online' },
    { conn: 'error', wasOnline: false },
    { lastKick: 90_001 },
    { lastKick: 90_000 },
  ].map((change) => shouldKickReconnect({ ...facts, ...change } as typeof facts));
  expect(answers).toEqual([true, false, true, false, false, false, false, true]);
});

it('leaves no chat open under another screen, where its messages would count as read', () => {
  const { setContacts, setActive } = useSession.getState();
  const papa = bareJid('papa@household.test');
  setContacts([{ jid: papa, name: 'Папа' }]);
  setActive(papa);
  const stop = followWindowEvents();
  window.dispatchEvent(new CustomEvent('orvanta-open-screen', { detail: 'zerorev' }));
  stop();
  expect(useNavigation.getState().screen).toBe('zerorev');
  expect(useSession.getState().activeJid).toBeNull();
});
