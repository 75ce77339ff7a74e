/*
 * Drives the relay without a network: offers go straight to its answer method, and the terms it
 * gives back are called as a connection would call them. Every test gets a fresh relay and a fresh
 * abort signal for the talk, while the watched screen sits in a shared store and is reset
 * afterwards. What is checked is mostly which stream playback picks.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { roomCallManager } from '../../calls/group/manager';
import { NS, xml } from '../../chats/stanza';
import { bareJid } from '../../common/jid';
import { useScreens } from '../screen/state';
import { CabinRobotRelay } from './robot';

const ROOM = bareJid('music-living@groups.household.test');
const OTHER_ROOM = bareJid('music-attic@groups.household.test');

let life: AbortController;
let relay: CabinRobotRelay;
const onChange = vi.fn();
let gone: string;
const isThere = (nick: string) => nick !== gone;

beforeEach(() => {
  life = new AbortController();
  relay = new CabinRobotRelay();
  gone = '';
});
afterEach(() => {
  life.abort();
  useScreens.setState({ watched: null });
});

/** Somebody's computer begins to play; gives its end. */
function play(nick: string) {
  const context = new AudioContext();
  // Playback skips streams that aren't active, so this has to be a real one with a live track.
  const { stream } = new MediaStreamAudioDestinationNode(context);
  const terms = relay.answer({ room: ROOM, nick, attrs: {} });
  terms?.onStream?.(stream);
  return { stream, end: () => terms?.onEnd('over') };
}

it('plays the newest of several computers, and the one before when that has ended', () => {
  // Before begin there is no talk, so no room can match.
  expect(relay.answer({ room: ROOM, nick: 'mama', attrs: {} })).toBeNull();
  relay.begin({ room: ROOM, life: life.signal, isThere, onChange });
  expect(relay.answer({ room: OTHER_ROOM, nick: 'mama', attrs: {} })).toBeNull();

  const mama = play('mama');
  const papa = play('papa');
  expect(relay.playback?.stream).toBe(papa.stream);
  // A second stream under the same name is deleted and set again in the map, which moves it to the
  // end: papa, then mama.
  const mamaAgain = play('mama');
  expect(relay.playback?.stream).toBe(mamaAgain.stream);
  // The end of the earlier connection comes late.
  mama.end();
  expect(relay.playback?.stream).toBe(mamaAgain.stream);
  mamaAgain.end();
  expect(relay.playback).toEqual({ nick: 'papa', stream: papa.stream });
  // He has hung up, but belongs to the cabin.
  gone = 'papa';
  expect([relay.playback, relay.answer({ room: ROOM, nick: 'papa', attrs: {} })]).toEqual([
    null,
    null,
  ]);
  // With papa back his stream would count again, so the null below comes from the ended talk
  // alone.
  gone = '';
  life.abort();
  expect(relay.playback).toBeNull();
});

it('leaves out what is heard with a watched screen', () => {
  relay.begin({ room: ROOM, life: life.signal, isThere, onChange });
  const { stream } = play('mama');
  const watch = (nick: string, hasSound: boolean) =>
    useScreens.setState({ watched: { nick, picture: null, hasSound } });
  watch('mama', false);
  expect(relay.playback?.stream).toBe(stream);
  watch('mama', true);
  expect(relay.playback).toBeNull();
  // Sound from papa's screen says nothing about mama's stream: only a match of names silences it.
  watch('papa', true);
  expect(relay.playback?.stream).toBe(stream);
});

it.each([
  ['robot', 'urn:orvanta:cabin-robot:0'],
  ['muji', 'urn:xmpp:jingle:muji:0'],
])('tells no stranger who offers a %s that this device is on', (name, xmlns) => {
  const about = xml(name, { xmlns, room: ROOM });
  const jingle = xml('jingle', { xmlns: NS.JINGLE, action: 'session-initiate', sid: 's1' }, about);
  const iq = xml('iq', { type: 'set', from: 'stranger@household.test/phone' }, jingle);
  expect([relay.handleIq(iq), roomCallManager.handleIq(iq)]).toEqual([false, false]);
});
