import { expect, it } from 'vitest';
import { parseXml, xml } from '../../chats/stanza';
import { addClockSample, bestClockEstimate, type ClockSample } from '../lead/clock';
import { MUSIC_NS } from '../lead/wire';
import { parseYandexMusicLink, safeMusicUrl } from './links';
import { emptyMusicState, type MusicMessage, type MusicState, type MusicTrack } from './state';
import { isNewerMusicState, reduceMusicState, timelineAt } from './timeline';
import { decodeMusicMessage, encodeMusicMessage } from './wire';

const song = (id: string, durationMs: number, more: Partial<MusicTrack> = {}): MusicTrack => ({
  ...{ id, durationMs, url: `https://music.test/${id}.mp3`, title: id, artist: '', by: 'mama' },
  ...more,
});
const A = song('A', 180_000);
const B = song('B', 200_000);
const LINK = 'https://music.yandex.ru/album/12/track/345';
const AB: MusicState = { ...emptyMusicState('mama', 7, 10_000), cur: 0, queue: [A, B] };

it.each([
  [5000, { index: 0, positionMs: 0, playing: false, startAt: 10_000 }],
  [70_000, { index: 0, positionMs: 60_000, playing: true }],
  [190_500, { index: 1, positionMs: -1000, playing: false, startAt: 191_500 }],
  [200_000, { index: 1, positionMs: 8500, playing: true }],
  [400_000, { index: -1 }],
])('knows at %i ms what plays', (now, head) => expect(timelineAt(AB, now)).toMatchObject(head));

it('goes on where it was, whatever the leader changes', () => {
  const at = (state: MusicState, now: number) => timelineAt(state, now);
  const paused = reduceMusicState(AB, 70_000, { do: 'pause' });
  expect([paused.rev, at(paused, 999_999).positionMs]).toEqual([8, 60_000]);
  const resumed = reduceMusicState(paused, 80_000, { do: 'resume' });
  expect(at(resumed, 82_000)).toMatchObject({ positionMs: 61_000, playing: true });
  const turned = reduceMusicState(AB, 70_000, { do: 'queue', queue: [B, A] });
  expect(at(turned, 71_000)).toMatchObject({ index: 1, positionMs: 61_000 });
  const removed = reduceMusicState(AB, 70_000, { do: 'queue', queue: [B] });
  expect(at(removed, 71_000)).toMatchObject({ index: 0, positionMs: 1000 });
  expect(reduceMusicState(AB, 70_000, { do: 'queue', queue: [] }).cur).toBe(-1);
  expect(reduceMusicState(AB, 70_000, { do: 'seek', positionMs: 999_999 }).pos).toBe(179_950);
  expect(reduceMusicState(AB, 70_000, { do: 'play', index: 9 })).toMatchObject({
    ...{ cur: 1, t0: 71_000, pos: 0 },
  });
  // Nobody knows how long it is, and something comes after it.
  const timeless = { ...AB, queue: [song('link', 0, { link: LINK }), B] };
  expect(at(timeless, 10_000 + 239_999).index).toBe(0);
  expect(at(timeless, 10_000 + 241_501).index).toBe(1);
  const equal = { ...AB, dj: 'papa' };
  expect([isNewerMusicState(AB, AB), isNewerMusicState(AB, equal)]).toEqual([true, false]);
});

it('tells all that it knows, and takes what others tell in a broken way for what it is', () => {
  const track = song('x', 1000, { bytes: 12, link: LINK, url: LINK });
  const messages: MusicMessage[] = [
    {
      kind: 'state',
      state: {
        ...AB,
        queue: [A, track],
        wishes: [{ id: 'w', url: LINK, title: '', by: 'a', ts: 5 }],
      },
    },
    { kind: 'cmd', cmd: { id: 'c', by: 'papa', op: 'add', track } },
    { kind: 'cmd', cmd: { id: 'c', by: 'papa', op: 'seek', pos: 0 } },
    { kind: 'cmd', cmd: { id: 'c', by: 'papa', op: 'drop', trackId: 'x' } },
    { kind: 'handover', to: '', rev: 3 },
    { kind: 'pong', id: 'p', t1: 1, t2: 2, t3: 3 },
    { kind: 'state-req' },
  ];
  const read = (text: string) => decodeMusicMessage(parseXml(text) ?? xml('none'));
  for (const message of messages) {
    expect(read(encodeMusicMessage(message).toString())).toEqual(message);
  }
  const inMusic = (child: string) => read(`<music xmlns="${MUSIC_NS}">${child}</music>`);
  expect(inMusic('<state rev="2"/>')).toBeNull();
  expect(inMusic('<cmd id="1" by="a" op="shout"/>')).toBeNull();
  expect(
    inMusic(
      '<state dj="a" cur="1" paused="true"><queue><track id="1" url="file:///etc/passwd"/><track id="2" url="http://a.test/2"/><track id="2" url="http://a.test/3"/></queue></state>',
    ),
  ).toMatchObject({ state: { cur: -1, paused: true, queue: [{ id: '2' }] } });
  expect(inMusic('<claim rev="1e308"/>')).toEqual({ kind: 'claim', rev: 0 });
  // The next one has to be readable, too.
  expect(inMusic('<claim rev="8e15"/>')).toEqual({ kind: 'claim', rev: 1e15 });
  // Nobody could tell it on.
  const tracks = Array.from(
    { length: 500 },
    (_, id) => `<track id="${id}" url="https://a.test/"/>`,
  );
  expect(inMusic(`<state dj="a"><queue>${tracks.join('')}</queue></state>`)).toBeNull();
});

it('knows which links lead to music', () => {
  const key = 'a'.repeat(88);
  expect(safeMusicUrl(` aesgcm://share.test/1#${key} `)).toBe(`aesgcm://share.test/1#${key}`);
  for (const bad of [
    `aesgcm://me:x@share.test/1#${key}`,
    'aesgcm://share.test/1#ab',
    'ftp://a.test',
  ]) {
    expect(safeMusicUrl(bad)).toBe('');
  }
  expect(parseYandexMusicLink(`${LINK}?utm=1#x`)?.url).toBe(LINK);
  expect(parseYandexMusicLink('https://music.yandex.ru/album/12/')?.title).toContain('Альбом');
  for (const bad of [
    LINK.replace('https', 'http'),
    LINK.replace('.ru', '.ru:444'),
    LINK.replace('/12/', '/012/'),
    `${LINK}/more`,
    'https://music.yandex.evil/album/12',
  ]) {
    expect(parseYandexMusicLink(bad), bad).toBeNull();
  }
});

it('trusts the quickest answers about the clock, and forgets them when a clock has jumped', () => {
  const sample = (at: number, offset: number, roundTrip: number): ClockSample => ({
    t1: at - roundTrip,
    t2: at - roundTrip / 2 + offset,
    t3: at - roundTrip / 2 + offset,
    t4: at,
  });
  let samples = [sample(0, 500, 20), sample(100, 503, 24), sample(200, 490, 60)].reduce<
    readonly ClockSample[]
  >(addClockSample, []);
  expect(bestClockEstimate(samples)).toEqual({ offsetMs: 503, roundTripMs: 24 });
  expect(addClockSample(samples, sample(300, 0, 30_001))).toHaveLength(3);
  samples = addClockSample(samples, sample(400, 3500, 80));
  expect(bestClockEstimate(samples)).toEqual({ offsetMs: 3500, roundTripMs: 80 });
});
