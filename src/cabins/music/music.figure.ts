import { beforeAll } from 'vitest';
import { figure } from '../../../bench/figure';
import { type Listener, largestDistance, makeClicks, openListeners } from './listeners.fixture';

const LISTENING_MS = 240_000;
/** Pages know the time no better. */
const CLOCK_MS = 0.1;

let mama: Listener;
let papa: Listener;

beforeAll(async () => {
  const people = [{ ahead: 0 }, { ahead: 3_600_000, latency: 60 }];
  [mama, papa] = (await openListeners(people)) as [Listener, Listener];
  await mama.lead.claim();
  mama.sync.change({ do: 'queue', queue: [makeClicks(590)] }, { do: 'play', index: 0 });
});

/** The largest distance between two people who hear the same song, while nobody does anything. */
figure('music.offset', {
  rounds: 1,
  async value() {
    await new Promise((resolve) => setTimeout(resolve, LISTENING_MS));
    return largestDistance(mama, papa);
  },
  /** What one of them hears off the beat. */
  async baseline() {
    await new Promise((resolve) => setTimeout(resolve, 20_000));
    const pauses = mama.clicks.slice(1).map((click, index) => click - (mama.clicks[index] ?? 0));
    return Math.max(CLOCK_MS, ...pauses.map((pause) => Math.abs(pause - 500)));
  },
});
