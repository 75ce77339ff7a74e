// For tests only: a cabin in the middle of an evening, with something of everything there is.
import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { onTestFinished } from 'vitest';
import { steadyNow } from '../../cabins/lead/clock';
import { QuestionHost } from '../../kit/QuestionDialog';
import { makePerson, openCabin } from '../cabin.fixture';
import { leaveRoom } from '../leave';
import { type MediaFeed, type RoomsState, roomsMediaStore, roomsStore } from '../store';
import { HouseholdRoomsScreen } from './HouseholdRoomsScreen';
import '../../platform/look.css';

const HOUR_MS = 3_600_000;
/**
 * Read once, when the module loads. Reading it on every call could pick up a workshop that an
 * earlier evening has added.
 */
const { channels: BUILT_IN } = roomsStore.getState();

/** Mama leads the player, and three others are there. */
export function spendEvening(patch: Partial<RoomsState> = {}): void {
  // The same id is used as djId, as the sender of a message and as the one who added the tracks,
  // so the tests see the cabin as its DJ.
  const { selfId } = roomsStore.getState();
  const now = Date.now();
  // What the tracks have in common; the film sets its kind after the spread, so "video" wins over
  // "audio". It is also left out of available, which gives the queue one track that is still being
  // copied.
  const track = { durationMs: 214_000, size: 1_572_864, addedBy: selfId, kind: 'audio' } as const;
  const seen = { lastSeen: now, playing: null };
  // Messages answer m1 unless they say otherwise, which m1 itself does with null.
  const said = { deviceId: '', at: now, replyTo: 'm1' };
  // Two clocks are in use: chat, passwords and the lobby take the time of day, while playback and
  // the sleep timer take steadyNow. The position of 74,000 ms lies between the two lines of lyrics
  // at 70,000 and 200,000. The patch is spread last and replaces whole fields, so a test that
  // passes playback must give all of it.
  openCabin(
    {
      ...{ displayName: 'Мама', familyName: 'Дом на Садовой', persisted: true, transport: true },
      channels: [
        ...BUILT_IN,
        {
          ...{ id: 'workshop', name: 'Мастерская', kind: 'voice', status: 'Чиним велосипед' },
          ...{ limit: 0, quality: '720p', custom: true },
        },
      ],
      lobby: [
        { ...seen, peerId: 'papa', deviceId: "papa's", name: 'Папа', channelId: 'music' },
        { ...seen, peerId: 'misha', deviceId: "misha's", name: 'Миша', channelId: 'games' },
      ],
      passwords: { family: { expiresAt: now + HOUR_MS, setBy: 'Папа' } },
      queue: [
        { ...track, id: 'city', name: 'Город у моря.mp3' },
        { ...track, id: 'bear', name: 'Колыбельная с бабушкиной пластинки, вторая сторона.mp3' },
        { ...track, id: 'film', name: 'Дача, лето.mp4', kind: 'video' },
      ],
      available: ['city', 'bear'],
      playback: {
        ...{ rev: 1, djId: selfId, trackId: 'city', positionMs: 74_000, paused: false },
        ...{ t0: steadyNow(), delayMs: 0 },
      },
      lyrics: {
        city: [
          { atMs: 70_000, text: 'Спит у моря белый город' },
          { atMs: 200_000, text: 'И фонарь ему не нужен' },
        ],
      },
      sleep: { at: steadyNow() + HOUR_MS, fadeMs: 30_000 },
      chat: [
        { ...said, id: 'm1', from: 'papa', name: 'Папа', text: '@Мама, ставь!', replyTo: null },
        { ...said, id: 'm2', from: 'olya', name: 'Оля', text: 'Только не ту, что вчера.' },
        { ...said, id: 'm3', from: selfId, name: 'Мама', text: 'Тогда угадываем мелодию' },
      ],
      proposals: [
        {
          ...{ id: 'p1', kind: 'video', url: 'https://youtu.be/abcdefghijk' },
          ...{ itemId: 'abcdefghijk', fromName: 'Папа', at: now },
        },
      ],
      votes: { p1: ['papa'] },
      ...patch,
    },
    [
      makePerson('papa', { name: 'Папа', onAir: true }),
      makePerson('olya', { name: 'Оля', deafened: true, screen: true }),
      makePerson('baba', { name: 'Бабушка Александра Константиновна' }),
    ],
  );
}

/** Mama and Papa are seen, and Olya's screen. */
export function showPictures(change: Partial<MediaFeed> = {}): void {
  const { selfId } = roomsStore.getState();
  // The common ground of the three feeds. Mama's turns local on, and Olya's takes the change last,
  // so { watching: false } makes hers a screen that is offered but not yet watched.
  const feed = { local: false, watching: true, hasAudio: false, source: 'camera' } as const;
  roomsMediaStore.setState({
    connected: true,
    speaking: ['papa'],
    feeds: [
      { ...feed, key: 'mama', peerId: selfId, stream: makePicture(640, 480), local: true },
      { ...feed, key: 'papa', peerId: 'papa', stream: makePicture(640, 480) },
      {
        ...{ ...feed, key: 'olya', peerId: 'olya', stream: makePicture(500, 1000) },
        ...{ source: 'screen', hasAudio: true, ...change },
      },
    ],
  });
  // The store outlives a test, so without this the next one would begin with these feeds.
  onTestFinished(() => roomsMediaStore.setState(roomsMediaStore.getInitialState()));
}

/** Until the end of the test. */
export function show(screen: ReactNode = <HouseholdRoomsScreen />): void {
  const box = document.body.appendChild(document.createElement('div'));
  box.style.height = '100%';
  const root = createRoot(box);
  // The screen is unmounted first, so that it doesn't draw the states that leaving and resetting
  // go through.
  onTestFinished(() => {
    root.unmount();
    leaveRoom();
    roomsStore.setState(roomsStore.getInitialState());
    document.body.replaceChildren();
  });
  // A plain render is only scheduled by React; flushSync puts the elements in the document before
  // show returns, so a test can look for them right away.
  flushSync(() =>
    root.render(
      <>
        {screen}
        <QuestionHost />
      </>,
    ),
  );
}

/**
 * Gives a live video stream without a camera, by repainting a canvas that is never put in the
 * document. It has to be called while a test runs, because onTestFinished needs one.
 */
function makePicture(width: number, height: number): MediaStream {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d');
  const draw = () => context?.fillRect(0, 0, width, height);
  // A picture that never changes never comes.
  const timer = setInterval(draw, 100);
  // Otherwise the repainting would go on through the tests that follow.
  onTestFinished(() => clearInterval(timer));
  draw();
  return canvas.captureStream();
}
