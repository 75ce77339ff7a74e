import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { installSubstitutes } from '../bridge/bridge';
import { useChatPrefs } from '../chats/chat-prefs';
import { findContact } from '../chats/contact-list';
import { useSession } from '../chats/store';
import type { ChatMessage } from '../chats/types';
import { bareJid } from '../common/jid';
import { useSettings } from '../platform/settings';
import { defaultSettings } from '../platform/settings-table';
import { onChatOpened } from './attention';
import { announceMissed, type IncomingAlert, onIncomingMessage } from './incoming-message';

const ME = bareJid('anna@household.test');
const PAPA = bareJid('papa@household.test');
const BORIS = bareJid('boris@household.test');
const ROOM = bareJid('family@groups.household.test');
const PHOTO = 'aesgcm://files.household.test/a.bin#00';

const session = () => useSession.getState();

/** What the user notices, in order, and the clock by which it happens. */
let noticed: string[];
let clockMs: number;
let lastId: number;

beforeEach(() => {
  [noticed, clockMs, lastId] = [[], 1_000_000, 0];
  vi.spyOn(performance, 'now').mockImplementation(() => clockMs);
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(async () => {
    noticed.push('sound');
  });
  const note = (text: string) => {
    noticed.push(text);
    return Promise.resolve({ ok: true });
  };
  installSubstitutes({
    notifyShow: ({ title, body }) => note(`${title}: ${body}`),
    notifyClose: (peer) => note(`closed ${peer}`),
    windowFlash: (on) => note(on ? 'flash' : 'calm'),
  });
  useSettings.setState(defaultSettings());
  useChatPrefs.setState({ byJid: {}, account: null, parked: {} });
  session().setOnline(`${ME}/desk`);
  session().setContacts([
    { jid: PAPA, name: 'Папа', subscription: 'both' },
    { jid: BORIS, name: 'Борис', subscription: 'both' },
    { jid: ROOM, name: 'Семья', kind: 'group' },
  ]);
});
afterEach(() => {
  session().reset();
  vi.restoreAllMocks();
});

/** A message comes the way it does from the line: first into the store, then here. */
function arrive(
  fields: Partial<ChatMessage> = {},
  { peer = PAPA, ...alert }: Partial<IncomingAlert> & { peer?: string } = {},
): void {
  const id = `m${++lastId}`;
  const [from, to] = fields.mine ? [ME, peer] : [peer, ME];
  const message = { id, from, to, body: id, ts: lastId, mine: false, ...fields };
  const inserted = session().addMessage(message);
  onIncomingMessage({ peerJid: peer, message, fromArchive: false, inserted, ...alert });
}

const look = (focused: boolean) => vi.mocked(document.hasFocus).mockReturnValue(focused);
const missed = { fromArchive: true };
const ALERT = ['sound', 'Папа: m1', 'flash'];

const CASES: Record<string, { happens: () => void; unread: number; noticed: string[] }> = {
  'a message': { happens: arrive, unread: 1, noticed: ALERT },
  'a call in vain just after it, whose ring has taken the place of its notice': {
    happens() {
      arrive();
      clockMs += 5000;
      arrive({ callEvent: 'missed', body: 'missed' });
    },
    unread: 2,
    noticed: [...ALERT, 'Папа: missed', 'flash'],
  },
  'a second copy': {
    happens() {
      arrive();
      arrive({ id: 'm1' });
    },
    unread: 1,
    noticed: ALERT,
  },
  'an answer from another device': {
    happens() {
      arrive();
      arrive({ mine: true, ts: 10_000 });
    },
    unread: 0,
    noticed: [...ALERT, `closed ${PAPA}`, 'calm'],
  },
  'an answer that has waited on another device': {
    happens() {
      arrive();
      arrive({ mine: true, ts: 10_000 }, { hasWaited: true });
    },
    unread: 1,
    noticed: ALERT,
  },
  'an answer that has crossed it': {
    happens() {
      arrive();
      arrive({ mine: true, ts: 1000 });
    },
    unread: 1,
    noticed: ALERT,
  },
  'what was said before own words that were written without a line': {
    happens() {
      session().addMessage({ id: 'own', from: ME, to: PAPA, body: 'Еду', ts: 10, mine: true });
      session().markRead(PAPA);
      arrive({}, missed);
      announceMissed();
    },
    unread: 1,
    noticed: ALERT,
  },
  'what was read on another device': {
    happens() {
      useChatPrefs.getState().setReadState(PAPA, { readUpToTs: 1 });
      arrive({}, missed);
      announceMissed();
    },
    unread: 0,
    noticed: [],
  },
  'a night offline': {
    happens() {
      for (let count = 0; count < 100; count++) {
        for (const peer of [PAPA, BORIS, ROOM]) arrive({}, { ...missed, peer });
      }
      expect(noticed).toEqual([]);
      session().markReadUpTo(BORIS, 'm299');
      announceMissed();
      // Rooms are asked one after the other.
      arrive({}, { ...missed, peer: BORIS });
      announceMissed();
    },
    unread: 100,
    noticed: ['sound', 'Папа: m298', 'flash', 'Семья: m300', 'flash', 'Борис: m301', 'flash'],
  },
  'what was missed and answered elsewhere': {
    happens() {
      arrive({}, missed);
      arrive({ mine: true, ts: 10_000 }, missed);
      announceMissed();
    },
    unread: 0,
    noticed: [],
  },
  'a muted chat': {
    happens() {
      useChatPrefs.getState().setMute(PAPA, -1);
      arrive();
    },
    unread: 1,
    noticed: [],
  },
  'the chat that the user looks at': {
    happens() {
      session().setActive(PAPA);
      arrive();
    },
    unread: 0,
    noticed: [],
  },
  'the open chat behind another window': {
    happens() {
      session().setActive(PAPA);
      look(false);
      arrive();
    },
    unread: 1,
    noticed: ALERT,
  },
  'more within 30 seconds': {
    happens() {
      arrive();
      clockMs += 29_999;
      arrive();
      arrive({ body: 'Привет' }, { peer: BORIS });
      clockMs += 1;
      arrive();
    },
    unread: 3,
    noticed: [...ALERT, 'sound', 'Борис: Привет', 'flash', 'sound', 'Папа: m4', 'flash'],
  },
  'a stranger who writes on and on': {
    happens() {
      const peer = bareJid('plumber@elsewhere.test');
      const writes = () => {
        clockMs += 60_000;
        arrive({ body: 'Вы дома?' }, { peer });
      };
      for (let count = 0; count < 5; count++) writes();
      onChatOpened(peer);
      writes();
      arrive({ mine: true, ts: 10_000 }, { peer });
      writes();
    },
    unread: 0,
    noticed: [
      ...[
        'sound',
        'plumber@elsewhere.test: Вы дома?',
        'flash',
        'closed plumber@elsewhere.test',
        'calm',
      ],
      ...[
        'sound',
        'plumber@elsewhere.test: Вы дома?',
        'flash',
        'closed plumber@elsewhere.test',
        'calm',
      ],
      ...['sound', 'plumber@elsewhere.test: Вы дома?', 'flash'],
    ],
  },
  'an answer soon after the user has left': {
    happens() {
      arrive();
      onChatOpened(PAPA);
      clockMs += 5_000;
      arrive();
    },
    unread: 1,
    noticed: [...ALERT, `closed ${PAPA}`, 'calm', 'sound', 'Папа: m2', 'flash'],
  },
  'a group': {
    happens: () =>
      arrive({ mucNick: 'lena', author: 'lena@household.test', body: 'Кто дома?' }, { peer: ROOM }),
    unread: 0,
    noticed: ['sound', 'Семья: lena: Кто дома?', 'flash'],
  },
  'a photo': {
    happens: () => arrive({ body: PHOTO, mediaUrl: PHOTO, mediaKind: 'image' }),
    unread: 1,
    noticed: ['sound', 'Папа: Фото', 'flash'],
  },
  'a locked message that opens later': {
    happens() {
      arrive({ body: '🔒 Сверьте устройство', omemoError: true, lock: 'new_device' });
      arrive({ id: 'm1', body: 'Привет' });
    },
    unread: 1,
    noticed: ['sound', 'Папа: Новое сообщение', 'flash'],
  },
  'a message without notifications': {
    happens() {
      useSettings.setState({ showNotifications: false });
      arrive();
    },
    unread: 1,
    noticed: ['sound'],
  },
  'a message without sounds': {
    happens() {
      useSettings.setState({ soundOnMessage: false });
      arrive();
    },
    unread: 1,
    noticed: ALERT.slice(1),
  },
};

it.each(Object.entries(CASES))('notices %s', (_, { happens, unread, noticed: expected }) => {
  happens();
  expect(noticed).toEqual(expected);
  expect(findContact(session().contacts, PAPA)?.unread ?? 0).toBe(unread);
});
