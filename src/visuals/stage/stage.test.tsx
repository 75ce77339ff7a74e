/*
 * Checks the stage by the pixels that it really draws, so it needs a browser with WebGL. One test
 * drives the disk renderer alone; the others mount the whole component and judge from the middle
 * of the planet's canvas whether the disk is there.
 */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, it } from 'vitest';
import { watchLeftovers } from '../leftovers.fixture';
import { OrbitStage } from './OrbitStage';
import { createOrbitDiskRenderer } from './orbit-disk';
import { readScenePalette } from './palette';

/**
 * Kept outside the tests so that the cleanup reaches it after a failed one too.
 */
let root: Root | undefined;

afterEach(() => {
  // Does no harm when the test has unmounted already.
  root?.unmount();
  delete document.documentElement.dataset.motion;
  document.documentElement.style.removeProperty('--accent-rgb');
  document.body.replaceChildren();
});

async function mount() {
  const box = document.body.appendChild(document.createElement('div'));
  root = createRoot(box);
  root.render(<OrbitStage />);
  // React renders a little later than render returns.
  await expect.poll(() => box.querySelectorAll('canvas').length).toBe(2);
  box.querySelector<HTMLElement>('.orbit-stage')?.style.setProperty('height', '220px');
  const [disk, planet] = box.querySelectorAll('canvas');
  if (!disk || !planet) throw new Error('no canvases');
  return { disk, planet };
}

/** The light in the middle of the planet's canvas: its shade lies there only before a disk. */
function opacityAtCentre(planet: HTMLCanvasElement): number {
  const context = planet.getContext('2d');
  const [x, y] = [planet.width / 2, planet.height / 2];
  const pixels = context?.getImageData(x - 8, y - 8, 16, 16).data ?? [];
  // Every fourth byte is an alpha value. The minimum is 255 only if the whole square is opaque,
  // and without a context it is Infinity, which can't pass for 255.
  return Math.min(...pixels.filter((_, at) => at % 4 === 3));
}

it('draws its disk in the colours of the look', () => {
  document.documentElement.style.setProperty('--accent-rgb', '0, 255, 0');
  const canvas = document.createElement('canvas');
  const disk = createOrbitDiskRenderer(canvas, 2_000);
  disk?.render(0, 300, 150, readScenePalette(document.body));
  const copy = document.createElement('canvas').getContext('2d');
  // Has to follow the render in the same task: WebGL may clear its picture once the browser has
  // shown it.
  copy?.drawImage(canvas, 0, 0);
  const data = copy?.getImageData(0, 0, 300, 150).data ?? [];
  const light = [0, 0, 0];
  data.forEach((value, at) => {
    if (at % 4 < 3) light[at % 4] = (light[at % 4] ?? 0) + value;
  });
  const [red = 0, green = 0] = light;
  expect(red).toBeGreaterThan(0);
  // The fallback colours have at most slightly more green than red, so a surplus of a fifth must
  // come from the accent.
  expect(green).toBeGreaterThan(red * 1.2);
  disk?.dispose();
});

it('goes on with the planet alone until a lost graphics context is back', async () => {
  const { disk, planet } = await mount();
  await expect.poll(() => opacityAtCentre(planet)).toBe(255);
  disk.getContext('webgl')?.getExtension('WEBGL_lose_context')?.loseContext();
  await expect.poll(() => disk.getContext('webgl')?.isContextLost()).toBe(true);
  // The test itself never asks for the context back; the stage's own handlers have to do it.
  await expect.poll(() => disk.getContext('webgl')?.isContextLost()).toBe(false);
  await expect.poll(() => opacityAtCentre(planet)).toBe(255);
});

it('stands still without motion, and leaves nothing behind', async () => {
  document.documentElement.dataset.motion = 'off';
  // Lets React add the page listener of its first root before the watch begins, so that it isn't
  // counted as left behind.
  createRoot(document.createElement('div')).render(null);
  const leftovers = watchLeftovers();
  const { planet } = await mount();
  await expect.poll(() => opacityAtCentre(planet)).toBe(255);
  expect(leftovers.list()).not.toContain('frame callback');
  // The change of the attribute alone must set the stage going, without a new mount.
  document.documentElement.dataset.motion = 'full';
  await expect.poll(leftovers.list).toContain('frame callback');
  root?.unmount();
  document.body.replaceChildren();
  await expect.poll(leftovers.list).toEqual([]);
  leftovers.end();
});
