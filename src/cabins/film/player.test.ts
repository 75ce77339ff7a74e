import { afterEach, expect, it } from 'vitest';
import { apart, CINEMA, FILM, openViewers, type Viewer } from './viewers.fixture';

const CLOCKS = [{ ahead: 0 }, { ahead: 3000 }, { ahead: 3 * 3_600_000 }];

let viewers: readonly Viewer[] = [];
afterEach(() => {
  for (const viewer of viewers) viewer.remove();
});

it('stops for all when one has to wait, and goes on in step', { timeout: 90_000 }, async () => {
  viewers = await openViewers(CLOCKS);
  const [mama, papa, olya] = viewers as [Viewer, Viewer, Viewer];
  const more = await lookOnSlowLine(olya);
  await mama.lead.claim();
  await mama.film.open(FILM);
  for (const viewer of [mama, papa]) viewer.look(CINEMA);

  await expect.poll(() => papa.film.state?.wait, { timeout: 20_000 }).toBe(olya.nick);
  expect(papa.video.currentTime).toBeGreaterThan(5);
  await sleep(500);
  const stoodAt = viewers.map(({ video }) => video.currentTime);
  await sleep(4500);
  expect(viewers.map(({ video }) => video.currentTime)).toEqual(stoodAt);
  more();
  await expect.poll(() => viewers.every(({ video }) => !video.paused)).toBe(true);
  expect(await mostApart(5000)).toBeLessThan(250);
  expect(viewers.map(({ jumps }) => jumps)).toEqual([0, 0, 0]);
});

it('takes in who comes later, and goes on when the leader goes', { timeout: 90_000 }, async () => {
  viewers = await openViewers(CLOCKS);
  const [mama, papa, olya] = viewers as [Viewer, Viewer, Viewer];
  await mama.lead.claim();
  await mama.film.open(FILM);
  for (const viewer of [mama, papa]) viewer.look(CINEMA);
  await mama.film.change({ do: 'seek', positionMs: 60_000 });
  await expect.poll(() => papa.video.currentTime).toBeGreaterThan(61);
  olya.look(CINEMA);
  await expect.poll(() => apart(viewers)).toBeLessThan(100);
  expect(mama.film.state?.wait).toBe('');

  const jumps = viewers.map((viewer) => viewer.jumps);
  await mama.lead.handOver(papa.nick);
  expect(await mostApart(8000)).toBeLessThan(250);
  expect(viewers.map((viewer) => viewer.jumps)).toEqual(jumps);
  expect(viewers.map(({ film }) => film.state?.clk)).toEqual(Array(3).fill(papa.nick));
});

/** So long; the players may be that far from each other. */
async function mostApart(ms: number): Promise<number> {
  let most = 0;
  for (const end = performance.now() + ms; performance.now() < end; await sleep(50)) {
    most = Math.max(most, apart(viewers));
  }
  return most;
}

/** Some seconds of the film are there; the rest comes with the call of the answer. */
async function lookOnSlowLine(viewer: Viewer): Promise<() => void> {
  const film = await (await fetch(CINEMA)).arrayBuffer();
  const line = new MediaSource();
  const isOpen = new Promise((resolve) => line.addEventListener('sourceopen', resolve));
  viewer.look(URL.createObjectURL(line));
  await isOpen;
  const buffer = line.addSourceBuffer('video/webm; codecs="vp9,opus"');
  buffer.appendBuffer(film.slice(0, 6000));
  return () => buffer.appendBuffer(film.slice(6000));
}

function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
