/*
 * Draws each scene kind on a real canvas and judges it by its pixels, then mounts the banner and
 * measures where the moon is. It needs a browser that paints and lays out. The second test
 * switches motion through the `data-motion` attribute of the root element, which
 * `useReducedMotion` watches.
 */
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import { drawServiceScene, type SceneKind } from './draw-scene';
import { EarnOrbitArt } from './EarnOrbitArt';
import { useReducedMotion } from './use-reduced-motion';

const [WIDTH, HEIGHT] = [600, 200];
/**
 * Each colour fills one channel, so a pixel's channels tell which colours touched it.
 */
const COLORS = { accent: '255,0,0', paper: '0,255,0', silver: '0,0,255' };

/** How many pixels of the accent or paper colour the scene has, and where they lie. */
function drawFigure(kind: SceneKind, time: number) {
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width: WIDTH, height: HEIGHT });
  const context = canvas.getContext('2d') as CanvasRenderingContext2D;
  drawServiceScene({ context, width: WIDTH, height: HEIGHT, time, ...COLORS }, kind);
  const { data } = context.getImageData(0, 0, WIDTH, HEIGHT);
  const lit: number[] = [];
  for (let pixel = 0; pixel < WIDTH * HEIGHT; pixel++) {
    // A pixel has four bytes, red first. Blue alone doesn't count, which leaves out the silver
    // rising dots that lie across the whole width.
    if ((data[4 * pixel] ?? 0) > 0 || (data[4 * pixel + 1] ?? 0) > 0) lit.push(pixel);
  }
  // The remainder is the pixel's column. With nothing lit this is Infinity, so the test checks the
  // count first.
  return { lit, left: Math.min(...lit.map((pixel) => pixel % WIDTH)) };
}

it.each<SceneKind>(['waves', 'orbits', 'rings', 'graph', 'ledger', 'pulse', 'nodes', 'grid'])(
  'draws %s right of the words, and moves it',
  (kind) => {
    const start = drawFigure(kind, 0);
    expect(start.lit.length).toBeGreaterThan(500);
    expect(start.left).toBeGreaterThan(0.4 * WIDTH);
    expect(drawFigure(kind, 2).lit).not.toEqual(start.lit);
  },
);

function Banner() {
  return <EarnOrbitArt still={useReducedMotion()} />;
}

it('lets the moon stand still as soon as nothing may move', async () => {
  const { dataset } = document.documentElement;
  const box = document.body.appendChild(document.createElement('div'));
  const root = createRoot(box);
  // Registered before the attribute changes, so that a failed expectation can't leave it set.
  onTestFinished(() => {
    delete dataset.motion;
    root.unmount();
    box.remove();
  });
  dataset.motion = 'off';
  root.render(<Banner />);
  const moonX = () => box.querySelector('g')?.lastElementChild?.getBoundingClientRect().x;
  // The element is missing until React has rendered, so this waits for a position.
  const atRest = await vi.waitUntil(moonX);
  delete dataset.motion;
  // The observer and React answer later than the attribute changes, hence the polling.
  await expect.poll(moonX).not.toBe(atRest);
  dataset.motion = 'off';
  await expect.poll(moonX).toBe(atRest);
});
