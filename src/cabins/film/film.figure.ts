import { beforeAll } from 'vitest';
import { figure } from '../../../bench/figure';
import { apart, CINEMA, FILM, openViewers, type Viewer } from './viewers.fixture';

const WATCHING_MS = 120_000;
/** The clock by which players tell their place. */
const CLOCK_MS = 0.1;

let viewers: readonly Viewer[];

beforeAll(async () => {
  viewers = await openViewers([{ ahead: 0 }, { ahead: 3000, latency: 60 }, { ahead: 3_600_000 }]);
  const [mama] = viewers as [Viewer];
  await mama.lead.claim();
  await mama.film.open(FILM);
  for (const viewer of viewers) viewer.look(CINEMA);
  while (viewers.some(({ video }) => video.paused)) await sleep(50);
  await sleep(1000);
});

/** The largest distance between the players of a family that watches a film, while nobody does anything. */
figure('film.apart', {
  rounds: 1,
  value: () => largest(WATCHING_MS, () => apart(viewers)),
  /** How unevenly one of them goes by itself. */
  async baseline() {
    const [{ video }] = viewers as [Viewer];
    let before = { now: performance.now(), place: video.currentTime };
    return largest(5000, () => {
      const now = performance.now();
      const place = video.currentTime;
      const stepMs = ((place - before.place) * 1000) / video.playbackRate;
      const unevenMs = Math.abs(stepMs - (now - before.now));
      before = { now, place };
      return Math.max(CLOCK_MS, unevenMs);
    });
  },
});

async function largest(ms: number, measure: () => number): Promise<number> {
  let most = 0;
  for (const end = performance.now() + ms; performance.now() < end; await sleep(50)) {
    most = Math.max(most, measure());
  }
  return most;
}

function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
