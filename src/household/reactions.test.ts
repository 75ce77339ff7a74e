/*
 * Checks the small signs people give each other in a cabin: reactions, marks on a screen, proposed
 * links and the votes for them. Each test gets a cabin of its own under fake timers, so limits and
 * disappearing can be checked to the millisecond. The geometry, the link table and the ranking are
 * called directly, without the store.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openCabin, rooms } from './cabin.fixture';
import { leaveRoom } from './leave';
import { fitContain, pointAtScreen, relativePoint } from './pointers';
import { proposeLink, rankProposals, setVote, voteProposal } from './proposals';
import { sendReaction } from './reactions';
import { DONE, NOT_ACTIVE } from './result';
import { recogniseShareLink } from './share-links';
import type { LinkProposal, ProposalVotes } from './types';

beforeEach(() => {
  // The clock is replaced before the cabin opens, so that whatever timers the opening sets are
  // fake too. Afterwards the cabin is left before the real clock returns.
  vi.useFakeTimers();
  openCabin();
});
afterEach(() => {
  leaveRoom();
  vi.useRealTimers();
});

it('shows each reaction for a moment, and not too many', () => {
  for (let count = 0; count < 6; count++) expect(sendReaction('🔥')).toBe(DONE);
  expect(sendReaction('🔥')).toMatchObject({ ok: false });
  expect(rooms().reactions).toHaveLength(6);
  expect(rooms().reactions[0]).toMatchObject({ emoji: '🔥', name: 'Гость (вы)' });
  vi.advanceTimersByTime(2600);
  expect(rooms().reactions).toEqual([]);
  // 2600 + 399 is 2999 ms after the first six, one short of the window of 3000. The refused tries
  // in between don't prolong it.
  vi.advanceTimersByTime(399);
  expect(sendReaction('🔥')).toMatchObject({ ok: false });
  vi.advanceTimersByTime(1);
  expect(sendReaction('🔥')).toBe(DONE);
  leaveRoom();
  expect(sendReaction('🔥')).toBe(NOT_ACTIVE);
});

it('marks a place on a shown screen, and counts the misses', () => {
  expect(pointAtScreen('vera', 0.5, 1)).toBe(DONE);
  for (const [x, y] of [
    [1.1, 0],
    [0, -0.1],
    [Number.NaN, 0],
  ] as const) {
    expect(pointAtScreen('vera', x, y)).toEqual({ ok: false, message: 'Отметка вне картинки.' });
  }
  // One good mark and three misses have used four of the eight tries; these four use up the rest,
  // and the ninth is refused. Five marks are left to show, as the misses left none.
  for (let count = 4; count < 8; count++) pointAtScreen('vera', 0, 0);
  expect(pointAtScreen('vera', 0, 0)).toMatchObject({
    message: expect.stringMatching(/^Указка отдыхает/),
  });
  expect(rooms().pointers).toHaveLength(5);
  expect(rooms().pointers[0]).toMatchObject({ owner: 'vera', x: 0.5, y: 1, name: 'Гость (вы)' });
  vi.advanceTimersByTime(2500);
  expect(rooms().pointers).toEqual([]);
});

it('finds the place in a picture that doesn’t fill its box', () => {
  const box = { left: 10, top: 0, width: 400, height: 400 };
  const picture = fitContain(box, 1920, 1080);
  // The width decides the scale: 400 / 1920 makes the height 225, and half of the remaining 175 is
  // the top of 87.5.
  expect(picture).toEqual({ left: 10, top: 87.5, width: 400, height: 225 });
  expect(fitContain(box, 0, 0)).toBe(box);
  expect(relativePoint(picture, 210, 87.5)).toEqual({ x: 0.5, y: 0 });
  expect(relativePoint(picture, 210, 87)).toBeNull();
  // Here 0 / 0 gives NaN, which fails both comparisons and so counts as outside.
  expect(relativePoint({ ...box, width: 0 }, 10, 0)).toBeNull();
});

// A link of a known service is recognised even when it names no item, as with the album; `itemId`
// is then null. The expected address is the one `URL` writes, without the blanks around it.
it.each([
  ['https://music.yandex.ru/album/12/track/34?utm=1', 'music', '34'],
  ['https://open.spotify.com/track/abc', 'music', 'abc'],
  ['https://open.spotify.com/album/abc', 'music', null],
  ['https://music.apple.com/ru/album/name/1?i=2', 'music', '2'],
  ['https://soundcloud.com/somebody/song/more', 'music', 'somebody/song'],
  ['https://vk.com/audio1_2', 'music', 'audio1_2'],
  ['https://vk.com/feed?z=audio3_4', 'music', 'audio3_4'],
  ['https://www.youtube.com/watch?v=abc', 'video', 'abc'],
  [' https://youtu.be/abc ', 'video', 'abc'],
  ['https://youtu.be', 'video', null],
  ['https://www.twitch.tv/somebody/clip/1', 'stream', 'somebody'],
  ['https://kick.com/somebody', 'stream', 'somebody'],
])('recognises %s', (text, kind, itemId) => {
  expect(recogniseShareLink(text)).toEqual({ kind, itemId, url: new URL(text.trim()).href });
});

// Only https and an exact host will do: neither a subdomain nor a longer name that begins with the
// host passes, and text without a scheme is no URL at all.
it.each([
  'http://youtu.be/abc',
  'https://evil.youtu.be/abc',
  'https://youtu.be.evil.test/abc',
  'youtu.be/abc',
  'song',
])('takes %s for no link of a service', (text) => {
  expect(recogniseShareLink(text)).toBeNull();
  expect(proposeLink(text)).toMatchObject({ ok: false });
});

it('keeps the newest proposals, and counts who wants them', () => {
  for (let count = 0; count < 11; count++) proposeLink(`https://youtu.be/${count}`);
  const { proposals, selfId } = rooms();
  // Of the links 0 to 10 the first has been pushed out, and the rest stand newest first.
  expect(proposals.map(({ itemId }) => itemId)).toEqual(
    Array.from({ length: 10 }, (_, index) => `${10 - index}`),
  );
  const { id = '' } = proposals[5] ?? {};
  expect(voteProposal(id, true)).toBe(DONE);
  expect(rooms().votes).toEqual({ [id]: [selfId] });
  voteProposal(id, false);
  // Taking back the only vote removes the key as well, leaving no empty list.
  expect(rooms().votes).toEqual({});
});

it('ranks by votes, then by age, and forgets the oldest votes', () => {
  // The ranking reads just these two fields, hence the cast.
  const proposal = (id: string, at: number) => ({ id, at }) as LinkProposal;
  const proposals = [proposal('new', 3), proposal('old', 1), proposal('middle', 2)];
  const votes = setVote({}, 'old', 'anna', true);
  expect(setVote(votes, 'old', 'anna', true)).toBe(votes);
  // One vote outweighs age; the two without votes follow by time, 3 before 2.
  expect(rankProposals(proposals, votes).map(({ id }) => id)).toEqual(['old', 'new', 'middle']);

  let many: ProposalVotes = {};
  for (let count = 1; count <= 51; count++) many = setVote(many, `p${count}`, 'anna', true);
  expect(Object.keys(many)).toHaveLength(50);
  expect(many).not.toHaveProperty('p1');
});
