import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Lead } from '../lead/lead';
import { createBringers } from './bringers';
import { MusicRequests } from './requests';
import { emptyMusicState, isAboutMusic, type MusicMessage, type MusicTrack } from './state';
import { MusicSync } from './sync';
import { timelineAt } from './timeline';
import { fitsMessage } from './wire';

const SONG: MusicTrack = {
  ...{ id: 's', url: 'https://music.test/s.mp3', title: 'Song', artist: '' },
  ...{ durationMs: 600_000, by: 'mama' },
};

interface Member {
  lead: Lead;
  sync: MusicSync;
  requests: MusicRequests;
  take(message: MusicMessage, from: string): void;
  latency: number;
  isAway: boolean;
  /** Its program stands still so long; what comes meanwhile is read afterwards. */
  hang(ms: number): void;
  sent: MusicMessage[];
  keepLineBusy(ms: number): void;
  position(): number | null;
}

let members: Map<string, Member>;

beforeEach(() => {
  vi.useFakeTimers();
  members = new Map();
});
afterEach(() => vi.useRealTimers());

it('lets all hear the same second, though their clocks differ by hours', async () => {
  const [mama, papa, anna] = [
    makeMember('mama'),
    makeMember('papa', { ahead: 3_600_000, latency: 40 }),
    makeMember('anna', { ahead: -3000, latency: 120 }),
  ];
  await claim(mama);
  mama.sync.change({ do: 'queue', queue: [SONG] }, { do: 'play', index: 0 });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(positions()).toEqual([7500, 7500, 7500]);
  expect(await claim(papa)).toBe(false);

  // The leader goes, and the music goes on.
  await mama.lead.handOver(mama.lead.successor());
  await vi.advanceTimersByTimeAsync(300);
  expect(papa.lead.now()).toBeNull();
  expect(Math.abs(papa.sync.readHead().positionMs - 12_800)).toBeLessThan(300);
  await vi.advanceTimersByTimeAsync(4700);
  expect([mama, papa, anna].map(({ lead }) => lead.isLeader)).toEqual([false, false, true]);
  expect(positions()).toEqual([17_500, 17_500, 17_500]);
});

it('has one leader again after a closed lid, and after a killed program', async () => {
  const [mama, papa, anna] = [makeMember('mama'), makeMember('papa'), makeMember('anna')];
  await claim(mama);
  mama.sync.change({ do: 'queue', queue: [SONG] }, { do: 'play', index: 0 });
  await vi.advanceTimersByTimeAsync(5000);
  mama.isAway = true;
  await vi.advanceTimersByTimeAsync(45_000);
  expect([papa, anna].map(({ lead }) => lead.isLeader)).toEqual([false, true]);
  expect(papa.sync.state?.dj).toBe('anna');
  expect(papa.position()).toBeGreaterThan(45_000);
  anna.sync.change({ do: 'pause' });

  // She still believes that she leads.
  mama.isAway = false;
  await vi.advanceTimersByTimeAsync(25_000);
  expect([mama, papa, anna].map(({ lead }) => lead.isLeader)).toEqual([false, false, true]);
  expect([mama, papa, anna].map(({ sync }) => sync.state?.paused)).toEqual([true, true, true]);

  // The leader sleeps, and so does the one who should be the next.
  mama.isAway = true;
  anna.isAway = true;
  await vi.advanceTimersByTimeAsync(70_000);
  expect(papa.lead.isLeader).toBe(true);
});

it('keeps what others have done while the leader only hung', async () => {
  const [mama, papa, anna] = [makeMember('mama'), makeMember('papa'), makeMember('anna')];
  await claim(mama);
  mama.sync.change({ do: 'queue', queue: [SONG] }, { do: 'play', index: 0 });
  await vi.advanceTimersByTimeAsync(5000);
  mama.isAway = true;
  await vi.advanceTimersByTimeAsync(45_000);
  const queue = [SONG, { ...SONG, id: 'new' }];
  anna.sync.change({ do: 'queue', queue });

  // What she was asked meanwhile reaches her first.
  mama.isAway = false;
  for (let late = 0; late < 3; late++) mama.sync.change({ do: 'pause' });
  await vi.advanceTimersByTimeAsync(25_000);
  for (const { sync } of [mama, papa, anna]) {
    expect(sync.state).toMatchObject({ dj: 'anna', paused: false, queue });
  }
});

it('tells as soon as the line is back what its leader has changed without one', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa')];
  await claim(mama);
  mama.sync.change({ do: 'queue', queue: [SONG] }, { do: 'play', index: 0 });
  await vi.advanceTimersByTimeAsync(1000);
  mama.isAway = true;
  mama.sync.change({ do: 'pause' });
  await vi.advanceTimersByTimeAsync(7000);
  expect(papa.sync.state?.paused).toBe(false);
  mama.isAway = false;
  await mama.lead.ask();
  await vi.advanceTimersByTimeAsync(1000);
  expect(papa.sync.state?.paused).toBe(true);
});

it.each([
  { gapMs: 0, hungMs: 10_000, latency: 25 },
  { gapMs: 100, hungMs: 10_000, latency: 150 },
  // She wakes when somebody is just taking over.
  { gapMs: 300, hungMs: 5050, latency: 75 },
])('loses nothing of what three want while the leader hangs: %j', async (way) => {
  const { gapMs, hungMs, latency } = way;
  const family = ['mama', 'papa', 'anna', 'vera'].map((nick) => makeMember(nick, { latency }));
  const [mama, papa, anna, vera] = family as [Member, Member, Member, Member];
  await claim(mama);
  mama.sync.change({ do: 'queue', queue: [SONG] }, { do: 'play', index: 0 });
  await vi.advanceTimersByTimeAsync(5000);
  mama.hang(hungMs);
  void papa.requests.command({ op: 'add', track: { ...SONG, id: 'papa’s' } });
  await vi.advanceTimersByTimeAsync(gapMs);
  void anna.requests.command({ op: 'add', track: { ...SONG, id: 'anna’s' } });
  void vera.requests.command({ op: 'pause' });
  await vi.advanceTimersByTimeAsync(60_000);
  const [first] = family.map(({ sync }) => sync.state);
  expect(first?.queue.map(({ id }) => id).toSorted()).toEqual(['anna’s', 'papa’s', 's']);
  expect(first?.paused).toBe(true);
  for (const { sync } of family) expect(sync.state).toEqual(first);
});

it('asks for all songs after it has changed them while somebody else led', async () => {
  const [mama] = [makeMember('mama'), makeMember('papa')];
  await claim(mama);
  mama.sync.change({ do: 'queue', queue: [SONG] });
  const known = mama.sync.state ?? emptyMusicState('mama', 0, 0);
  mama.sync.change({ do: 'queue', queue: [] });
  mama.sent = [];
  mama.take({ kind: 'claim', rev: 1000 }, 'papa');
  const state = { ...known, dj: 'papa', rev: 1001, queue: [], wishes: [] };
  mama.take({ kind: 'state', state, since: known.rev }, 'papa');
  expect(mama.sent).toContainEqual({ kind: 'state-req' });
});

it.each([3, 40])(
  'keeps %i songs when somebody comes in and leads after the leader was killed',
  async (count) => {
    const [mama, papa] = [makeMember('mama'), makeMember('papa', { latency: 100 })];
    makeMember('anna').isAway = true;
    const songs = Array.from({ length: count }, (_, id) => ({ ...SONG, id: `${id}` }));
    await claim(mama);
    mama.sync.change({ do: 'queue', queue: songs.slice(0, -1) }, { do: 'play', index: 1 });
    await vi.advanceTimersByTimeAsync(10_000);
    mama.isAway = true;
    await vi.advanceTimersByTimeAsync(20_000);

    const vera = makeMember('vera');
    expect(await claim(vera)).toBe(true);
    const own = songs.slice(-1);
    for (let turn = 0; turn < 20; turn++) {
      vera.sync.change({
        do: 'queue',
        queue: [...(vera.sync.state?.queue ?? []), ...own.splice(0)],
      });
    }
    await vi.advanceTimersByTimeAsync(25_000);
    for (const { sync } of [papa, vera]) {
      expect(sync.state).toMatchObject({ dj: 'vera', queue: songs, cur: 1 });
      expect(Math.abs(sync.readHead().positionMs - 57_500)).toBeLessThan(1000);
    }
  },
);

it('hears what plays before it takes the lead, and has one leader when two press at once', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa', { latency: 30 })];
  const both = Promise.all([mama.lead.claim(), papa.lead.claim()]);
  await vi.advanceTimersByTimeAsync(30_000);
  await both;
  expect([mama, papa].filter(({ lead }) => lead.isLeader)).toHaveLength(1);
  expect(mama.sync.state?.dj).toBe(papa.sync.state?.dj);
  const late = makeMember('vera', { latency: 1000 });
  expect(await claim(late)).toBe(false);
  expect(late.sync.state?.dj).toBe(papa.sync.state?.dj);
});

it('compares the clocks well also where each message takes the line for a while', async () => {
  const family = ['mama', 'papa', 'anna', 'vera', 'oleg'].map((nick) =>
    makeMember(nick, { latency: 10, lineMs: 150 }),
  );
  const [mama] = family as [Member];
  await claim(mama);
  mama.sync.change({ do: 'queue', queue: [SONG] }, { do: 'play', index: 0 });
  await vi.advanceTimersByTimeAsync(20_000);
  const wrong = family.map(({ position }) => Math.abs((position() ?? 0) - 17_500));
  expect(Math.max(...wrong)).toBeLessThan(10);

  // Whoever comes in has a lot to say at first, and hears nothing before the right second is known.
  const late = makeMember('lena', { latency: 10, lineMs: 150 });
  void late.lead.ask();
  late.keepLineBusy(2500);
  while (late.position() === null) await vi.advanceTimersByTimeAsync(50);
  // Now and then the first three answers have all waited.
  expect(Math.abs((late.position() ?? 0) - (mama.position() ?? 0))).toBeLessThan(300);
});

it('tells of a new song alone, and of all songs to whoever has missed one', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa')];
  const songs = ['a', 'b', 'c'].map((id) => ({ ...SONG, id }));
  await claim(mama);
  for (const count of [1, 2, 3]) {
    papa.isAway = count === 2;
    mama.sync.change({ do: 'queue', queue: songs.slice(0, count) });
    expect(mama.sent.at(-1)).toMatchObject({ state: { queue: [{ id: songs[count - 1]?.id }] } });
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(papa.sync.state?.queue).toEqual(songs);

  // The next leader's line is free for the clocks at first.
  await mama.lead.handOver('papa');
  await vi.advanceTimersByTimeAsync(5000);
  expect(papa.sent.filter((one) => one.kind === 'state' && one.state.queue.length > 0)).toEqual([]);
  expect(mama.sync.state).toMatchObject({ dj: 'papa', queue: songs });
});

it.each(['claims', 'hands over'])(
  'hears the same again after somebody %s as no client does',
  async (what) => {
    const [mama, papa, anna] = [makeMember('mama'), makeMember('papa'), makeMember('anna')];
    await claim(mama);
    mama.sync.change({ do: 'queue', queue: [SONG] }, { do: 'play', index: 0 });
    await vi.advanceTimersByTimeAsync(5000);
    const tell = (member: Member, message: MusicMessage) => member.take(message, 'evil');
    if (what === 'claims') {
      tell(papa, { kind: 'claim', rev: 8e15 });
    } else {
      for (const member of [mama, papa, anna]) tell(member, { kind: 'claim', rev: 50 });
      tell(papa, { kind: 'handover', to: 'papa', rev: 0 });
      for (const member of [mama, anna]) tell(member, { kind: 'handover', to: 'papa', rev: 8e15 });
    }
    await vi.advanceTimersByTimeAsync(60_000);
    const leaders = [mama, papa, anna].filter(({ lead }) => lead.isLeader);
    expect(leaders).toHaveLength(1);
    leaders[0]?.sync.change({ do: 'pause' });
    await vi.advanceTimersByTimeAsync(1000);
    expect([mama, papa, anna].map(({ sync }) => sync.state?.paused)).toEqual([true, true, true]);
    expect(new Set(positions()).size).toBe(1);
  },
);

it('does what is wanted soon after somebody has given the lead to a name that nobody has', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa')];
  await claim(mama);
  for (const member of [mama, papa]) {
    member.take({ kind: 'claim', rev: 1e15 }, 'evil');
    member.take({ kind: 'handover', to: 'nobody', rev: 1e15 }, 'evil');
  }
  void papa.requests.command({ op: 'add', track: SONG });
  await vi.advanceTimersByTimeAsync(10_000);
  for (const { sync } of [mama, papa]) expect(sync.state?.queue).toMatchObject([{ id: SONG.id }]);
});

it('finds out when it wants something that the leader was killed', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa', { latency: 500 })];
  await claim(mama);
  const isHeard = async () => {
    const heard = papa.lead.hearsLeader();
    await vi.advanceTimersByTimeAsync(6000);
    return heard;
  };
  expect(await isHeard()).toBe(true);
  expect(await claim(papa)).toBe(false);
  mama.isAway = true;
  // What she has said before is still on its way.
  await vi.advanceTimersByTimeAsync(1000);
  expect(await isHeard()).toBe(false);
  expect(await claim(papa)).toBe(true);
});

it('takes no more songs than it could tell on', async () => {
  const mama = makeMember('mama');
  const url = `https://music.test/${'a'.repeat(2000)}`;
  for (let rev = 1; rev < 40; rev++) {
    const queue = [{ ...SONG, id: `${rev}`, url }];
    const since = rev > 1 ? { since: rev - 1 } : {};
    mama.sync.take(
      { kind: 'state', state: { ...emptyMusicState('evil', rev, 0), queue }, ...since },
      'evil',
    );
  }
  const { state } = mama.sync;
  expect(state?.queue.length).toBeGreaterThan(10);
  expect(state && fitsMessage({ kind: 'state', state })).toBe(true);
});

it('lets nobody make the others talk without end', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa')];
  await claim(mama);
  mama.sent = [];
  papa.sent = [];
  for (let count = 0; count < 100; count++) {
    for (const member of [mama, papa]) {
      const { rev = 0 } = mama.sync.state ?? {};
      member.take({ kind: 'state-req' }, 'evil');
      member.take({ kind: 'state', state: emptyMusicState('evil', rev, 0), since: 8e15 }, 'evil');
      member.take({ kind: 'state', state: emptyMusicState('mama', rev, 0), since: 8e15 }, 'mama');
      for (let t1 = 0; t1 < 5; t1++) member.take({ kind: 'ping', id: 'evil', t1 }, 'evil');
    }
    await vi.advanceTimersByTimeAsync(100);
  }
  for (const { sent } of [mama, papa]) {
    expect(sent.filter(({ kind }) => kind.startsWith('state')).length).toBeLessThan(10);
    expect(sent.filter(({ kind }) => kind === 'pong').length).toBeLessThan(100);
  }
});

it('says little when somebody takes the lead and gives it away without end', async () => {
  const [mama, papa] = [makeMember('mama'), makeMember('papa')];
  await claim(mama);
  for (const id of ['1', '2', '3']) {
    void papa.requests.command({ op: 'add', track: { ...SONG, id } });
  }
  await vi.advanceTimersByTimeAsync(3000);
  papa.sent = [];
  for (let count = 0; count < 500; count++) {
    const rev = papa.lead.revision + 1;
    papa.take({ kind: 'claim', rev }, 'evil');
    papa.take({ kind: 'handover', to: 'papa', rev: rev + 1 }, 'evil');
    await vi.advanceTimersByTimeAsync(10);
  }
  await vi.advanceTimersByTimeAsync(20_000);
  const said = papa.sent.filter(({ kind }) => kind === 'state' || kind === 'cmd');
  expect(said.length).toBeLessThan(25);
});

it('leaves the music to somebody who hears it', async () => {
  const [mama, anna] = [makeMember('mama'), makeMember('anna')];
  makeMember('papa');
  anna.isAway = true;
  await claim(mama);
  expect(mama.lead.successor()).toBe('papa');
});

async function claim({ lead }: Member): Promise<boolean> {
  const claimed = lead.claim();
  await vi.advanceTimersByTimeAsync(5000);
  return claimed;
}

/** How far each is in the song now, to the nearest moment that nobody hears. */
function positions(): (number | null)[] {
  return [...members.values()].map(({ position }) => position());
}

function makeMember(nick: string, { ahead = 0, latency = 1, lineMs = 0 } = {}): Member {
  const now = () => performance.now() + ahead;
  let isFreeAt = 0;
  let count = 0;
  const send = async (message: MusicMessage, to?: string) => {
    const waitMs = Math.max(0, isFreeAt - performance.now(), wakesAt - performance.now());
    isFreeAt = performance.now() + waitMs + lineMs;
    member.sent.push(message);
    for (const [other, receiver] of members) {
      if (other === nick || (to && to !== other)) continue;
      const isLost = () => member.isAway || receiver.isAway;
      if (isLost()) continue;
      setTimeout(() => receiver.take(message, nick), waitMs + latency + receiver.latency);
    }
  };
  const { signal } = new AbortController();
  const lead = new Lead(
    {
      ...{ now, send, ownNick: () => nick, newId: () => `${nick}-${++count}` },
      // The server believes that they are there for a while.
      seats: () => [...members.keys()].map((one) => ({ nick: one, isDesktop: true })),
    },
    signal,
  );
  const sync = new MusicSync({ now, send, onChange: () => {} }, lead, signal);
  const bringers = createBringers();
  const requests = new MusicRequests({
    ...{ life: signal, lead, sync, bringers, send },
    ...{ ownNick: () => nick, isFilmOn: () => false },
  });
  let wakesAt = 0;
  const member = {
    lead,
    sync,
    requests,
    take(message: MusicMessage, from: string) {
      const waitMs = wakesAt - performance.now();
      if (waitMs > 0) setTimeout(() => member.take(message, from), waitMs);
      else if (!isAboutMusic(message)) lead.take(message, from);
      else if (message.kind === 'state') sync.take(message, from);
      else requests.take(message, from);
    },
    hang(ms: number) {
      wakesAt = performance.now() + ms;
    },
    latency,
    isAway: false,
    sent: [] as MusicMessage[],
    keepLineBusy(ms: number) {
      isFreeAt = Math.max(isFreeAt, performance.now()) + ms;
    },
    position() {
      const time = lead.now();
      if (!sync.state || time === null) return null;
      return Math.round(timelineAt(sync.state, time).positionMs);
    },
  };
  members.set(nick, member);
  return member;
}
