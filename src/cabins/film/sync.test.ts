import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { FilmPlayer } from './player';
import type { WatchMessage, WatchState } from './state';
import { FilmSync } from './sync';
import { readWatchState, writeWatchState } from './wire';

const FILM = { url: 'https://films.test/a.mp4', title: 'A', mime: '', durationMs: 3_600_000 };

interface Member {
  film: FilmSync;
  life: AbortController;
  isAway: boolean;
  isDeaf: boolean;
  sent: WatchMessage[];
}

let members: Map<string, Member>;
/** Who leads the music. */
let leader: string;

beforeEach(() => {
  vi.useFakeTimers();
  members = new Map();
  leader = 'mama';
});
afterEach(() => vi.useRealTimers());

it('is the same for all after two have pressed at the same moment', async () => {
  const [mama, papa, olya] = [makeMember('mama'), makeMember('papa'), makeMember('olya')];
  await mama.film.open(FILM);
  await pass(10_000);
  void papa.film.change({ do: 'pause' });
  void olya.film.change({ do: 'seek', positionMs: 60_000 });
  await pass(10_000);
  expect(places()).toEqual([67_000, 67_000, 67_000]);
});

it('is the same for all who press before anybody leads, whatever their clocks say', async () => {
  leader = '';
  const [mama, papa] = [makeMember('mama'), makeMember('papa')];
  await mama.film.open(FILM);
  await pass(10_000);
  void papa.film.change({ do: 'seek', positionMs: 60_000 });
  await pass(10);
  void mama.film.change({ do: 'pause' });
  await pass(1000);
  expect([mama, papa].map(({ film }) => film.state?.paused)).toEqual([false, false]);
});

it('learns from the first player how long the film is, and forgets it then after its end', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa')];
  await mama.film.open({ ...FILM, durationMs: 0 });
  await pass(100);
  papa.film.noteDuration(60_000);
  await mama.film.change({ do: 'pause' });
  await mama.film.change({ do: 'resume' });
  await pass(1000);
  mama.film.noteDuration(90_000);
  await pass(100);
  expect([mama, papa].map(({ film }) => film.state?.durationMs)).toEqual([60_000, 60_000]);
  await pass(12 * 60_000);
  expect([mama, papa].map(({ film }) => film.state)).toEqual([null, null]);
});

it('keeps a closed film closed, and takes the next one', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa')];
  await mama.film.open(FILM);
  await pass(5000);
  // Somebody comes in, and is answered while another closes the film.
  const [leftover] = mama.sent;
  await papa.film.change({ do: 'close' });
  await pass(100);
  const olya = makeMember('olya');
  void olya.film.ask();
  if (leftover) for (const { film } of members.values()) film.take(leftover);
  await pass(5000);
  expect([mama, papa, olya].map(({ film }) => film.state)).toEqual([null, null, null]);

  await olya.film.open({ ...FILM, title: 'B' });
  await pass(5000);
  expect([mama, papa].map(({ film }) => film.state?.title)).toEqual(['B', 'B']);
});

it('takes a film from somebody who has heard of none before', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa')];
  await mama.film.open(FILM);
  for (const change of ['pause', 'resume', 'close'] as const)
    await mama.film.change({ do: change });
  await pass(20_000);
  papa.life.abort();
  const olya = makeMember('olya');
  await olya.film.open(FILM);
  await pass(100);
  expect(mama.film.state?.title).toBe('A');
});

it('holds nobody up for good', async () => {
  const [mama, papa, olya] = [makeMember('mama'), makeMember('papa'), makeMember('olya')];
  await mama.film.open(FILM);
  await pass(100);
  // Her file never comes, and she looks on.
  const player = new FilmPlayer(document.createElement('video'), olya.film, olya.life.signal);
  await pass(60_000);
  expect(papa.film.state?.wait).toBe('olya');
  await papa.film.change({ do: 'resume' });
  await pass(5000);
  expect([papa.film.state?.wait, papa.film.readPosition()]).toEqual(['olya', 0]);
  await pass(90_000);
  expect(papa.film.state?.wait).toBe('');
  expect(papa.film.readPosition()).toBeGreaterThan(10_000);
  expect(player.file).toBe('fetching');

  // A killed program lets nobody go on by itself.
  papa.film.hold();
  await pass(100);
  papa.isAway = true;
  await pass(30_000);
  expect(mama.film.state?.wait).toBe('');
});

it('comes back to the others after a press without a line', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa')];
  await mama.film.open(FILM);
  await pass(10_000);
  papa.isAway = true;
  await expect(papa.film.change({ do: 'pause' })).rejects.toThrow('no line');
  expect(papa.film.state?.paused).toBe(true);
  papa.isAway = false;
  await papa.film.ask();
  await pass(5000);
  expect(papa.film.state?.paused).toBe(false);
  expect(places()[0]).toBe(places()[1]);
});

it('tells whoever has missed a change of it', async () => {
  const [mama, papa, olya] = [makeMember('mama'), makeMember('papa'), makeMember('olya')];
  await mama.film.open(FILM);
  await pass(10_000);
  for (const deaf of [papa, mama]) {
    deaf.isDeaf = true;
    await olya.film.change({ do: deaf === papa ? 'pause' : 'resume' });
    await pass(100);
    deaf.isDeaf = false;
    await pass(60_000);
    expect(new Set(places()).size).toBe(1);
  }
});

it('goes by a new leader’s clock, and asks for no more than one answer', async () => {
  const [mama, papa, olya] = [makeMember('mama'), makeMember('papa'), makeMember('olya')];
  await mama.film.open(FILM);
  await pass(5000);
  leader = 'papa';
  mama.life.abort();
  await pass(7000);
  expect(olya.film.state?.clk).toBe('papa');
  for (const { sent } of members.values()) sent.length = 0;
  const late = makeMember('late');
  await late.film.ask();
  await pass(10_000);
  expect(places()).toEqual(Array(3).fill(19_000));
  expect([papa, olya].flatMap(({ sent }) => sent)).toHaveLength(1);
});

it('forgets a film some minutes after its end, for newcomers too', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa')];
  await mama.film.open({ ...FILM, durationMs: 60_000 });
  await pass(9 * 60_000);
  expect(papa.film.readPosition()).toBe(60_000);
  await pass(3 * 60_000);
  const olya = makeMember('olya');
  await olya.film.ask();
  await pass(60_000);
  expect([mama, papa, olya].map(({ film }) => film.state)).toEqual([null, null, null]);
  await olya.film.open(FILM);
  await pass(100);
  expect(mama.film.state?.title).toBe('A');
});

it('lets nobody have the last word', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa')];
  const state: WatchState = {
    ...{ ...FILM, rev: Number.MAX_SAFE_INTEGER, by: 'olya', clk: '', t0: 0, pos: 0 },
    ...{ paused: false, wait: '', isClosed: false, others: {} },
  };
  for (const { film } of members.values()) film.take({ kind: 'watch', state, at: 0 });
  for (const change of ['pause', 'resume', 'close'] as const) {
    await papa.film.change({ do: change });
    await pass(5000);
    expect(mama.film.state).toEqual(papa.film.state);
  }
  expect(mama.film.state).toBeNull();
});

/** Where the film is for each. */
function places(): number[] {
  return [...members.values()].map(({ film }) => Math.round(film.readPosition()));
}

async function pass(ms: number): Promise<void> {
  await vi.advanceTimersByTimeAsync(ms);
}

function makeMember(nick: string): Member {
  const ahead = members.size * 3_600_000;
  const life = new AbortController();
  const now = () => performance.now() + ahead;
  const film = new FilmSync(
    {
      now,
      commonNow,
      ownNick: () => nick,
      isHere: (other) => members.has(other),
      leader: () => (leader ? { nick: leader, offsetMs: (clocks.get(leader) ?? 0) - ahead } : null),
      onChange: () => {},
      async send(message) {
        if (member.isAway) throw new Error('no line');
        const told = asTold(message, nick);
        member.sent.push(told);
        for (const other of members.values()) {
          if (other === member || other.isAway || other.isDeaf) continue;
          setTimeout(() => other.film.take(told), 50);
        }
      },
    },
    life.signal,
  );
  const timer = setInterval(() => film.follow(), 1000);
  life.signal.addEventListener('abort', () => {
    clearInterval(timer);
    members.delete(nick);
  });
  const member: Member = { film, life, isAway: false, isDeaf: false, sent: [] };
  members.set(nick, member);
  clocks.set(nick, ahead);
  return member;
}

/** As the others read it. */
function asTold(message: WatchMessage, by: string): WatchMessage {
  if (message.kind === 'watch-req') return message;
  const telling = { by, issuedAt: commonNow() };
  const news = readWatchState(writeWatchState(message, telling), telling, leader);
  if (!news) throw new Error('unreadable');
  return { kind: 'watch', ...news };
}

const commonNow = () => 1_700_000_000_000 + performance.now();
const clocks = new Map<string, number>();
