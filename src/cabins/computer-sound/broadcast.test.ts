import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type RoomCallPeer, type RoomCallSnapshot, useRoomCall } from '../../calls/group/manager';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import type { OneWayTerms } from '../one-way/session';
import { Broadcast } from './broadcast';

const ROOM = bareJid('music-living@groups.household.test');
const [MAMA, PAPA, ANNA] = ['mama', 'papa', 'anna'].map((name) => bareJid(`${name}@home.test`));

let life: AbortController;
/** What was offered, in order; those that are over have nobody who hears them. */
let offers: { nick: string; terms: OneWayTerms; isConnected: boolean; isOver: boolean }[];

beforeEach(() => {
  vi.useFakeTimers();
  useSession.setState({ jid: MAMA });
  life = new AbortController();
  offers = [];
});
afterEach(() => {
  // Comes before the stores are reset, so the broadcast has stopped listening and doesn't react to
  // the cleaning up.
  life.abort();
  vi.useRealTimers();
  useRoomCall.setState({ call: null });
  useSession.getState().reset();
  document.body.replaceChildren();
});

/**
 * Replaces the whole call: a peer that is left out has left the talk.
 */
function talkWith(peers: Partial<RoomCallPeer>[], isOffline = false): void {
  const call: RoomCallSnapshot = {
    ...{ room: ROOM, myNick: 'mama·1', isOffline, peers: peers as RoomCallPeer[] },
    ...{ micOn: true, ownPicture: null, isHeld: false },
  };
  useRoomCall.setState({ call });
}

function begin(): void {
  const sessions = {
    offer(_room: unknown, nick: string, terms: OneWayTerms) {
      const offer = { nick, terms, isConnected: true, isOver: false };
      offers.push(offer);
      // `Object.assign` returns the recorded offer itself, so the broadcast holds the same object
      // as `offers`, and a test that changes `isConnected` there changes what the broadcast sees.
      return Object.assign(offer, {
        async close() {
          offer.isOver = true;
        },
      }) as never;
    },
  };
  const { stream } = new MediaStreamAudioDestinationNode(new AudioContext());
  const track = stream.getAudioTracks()[0] as MediaStreamTrack;
  new Broadcast({ room: ROOM, track, sessions, life: life.signal });
}

const hearing = () => offers.filter(({ isOver }) => !isOver).map(({ nick }) => nick);
/**
 * Ends the latest offer as its session would: it is marked as over first, because the broadcast
 * doesn't close a session that has ended by itself.
 */
const end = (why: Parameters<OneWayTerms['onEnd']>[0]) => {
  const last = offers.at(-1);
  if (last) last.isOver = true;
  last?.terms.onEnd(why);
};

const papa = { nick: 'papa·1', person: PAPA, state: 'active' } as const;
const anna = { nick: 'anna·1', person: ANNA, state: 'active' } as const;
const ownPhone = { nick: 'mama·2', person: MAMA, state: 'active' } as const;

it('reaches each device of the others once, whoever comes and goes', () => {
  // The own phone is left out by its account, though its nick differs from this device's. Anna has
  // to wait until her state is 'active'.
  talkWith([papa, ownPhone, { ...anna, state: 'connecting' }]);
  begin();
  expect(hearing()).toEqual(['papa·1']);
  talkWith([papa, ownPhone, anna]);
  // Being muted changes the peer but not its line, so no second offer may follow.
  talkWith([{ ...papa, isMuted: true }, ownPhone, anna]);
  expect(hearing()).toEqual(['papa·1', 'anna·1']);
  talkWith([anna]);
  expect(hearing()).toEqual(['anna·1']);
  // Lines are kept by nick, so a new nick counts as a new device, although the person is the same.
  talkWith([anna, { ...papa, nick: 'papa·2' }]);
  expect(hearing()).toEqual(['anna·1', 'papa·2']);
});

it('begins anew with a device whose talk has broken, unless the music went on', () => {
  talkWith([papa]);
  begin();
  talkWith([{ ...papa, state: 'connecting' }]);
  talkWith([papa]);
  expect(offers).toHaveLength(1);
  // The same break as before, but this time the session is found dead when the peer is active
  // again, so it is closed and replaced.
  Object.assign(offers[0] ?? {}, { isConnected: false });
  talkWith([{ ...papa, state: 'connecting' }]);
  talkWith([papa]);
  expect(offers).toHaveLength(2);
  expect(hearing()).toEqual(['papa·1']);
});

it('tries again a moment later, waits for the line, and says when it gives up', () => {
  talkWith([papa]);
  begin();
  end('broken');
  // While the call is offline the retry comes due after 3 seconds and offers nothing. The next
  // change with a line to the server makes up for it.
  talkWith([{ ...papa, isMuted: true }], true);
  expect(offers).toHaveLength(1);
  vi.advanceTimersByTime(5_000);
  expect(offers).toHaveLength(1);
  talkWith([papa]);
  expect(offers).toHaveLength(2);
  // 'broken' has set the count to 1, and the two 'unreachable' raise it to 2 and 3. At 3 the toast
  // appears and no timer brings a fourth offer.
  end('unreachable');
  vi.advanceTimersByTime(5_000);
  end('unreachable');
  expect(document.body.textContent).toBe('Tunora не донёс музыку до одного человека в каюте');
  vi.advanceTimersByTime(60_000);
  expect(offers).toHaveLength(3);
});
