/*
 * Puts a list of animated surfaces through the same three checks: they clean up after themselves,
 * rest while the page is hidden, and draw a still picture with animations off. Each test mounts
 * its surface in a box of fixed size and asks the leftovers watch whether a frame callback is
 * pending, which serves as the sign of a running animation. The watch, the hidden state and the
 * motion attribute outlive a test, so they are reset after each one.
 */
import type { ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, it } from 'vitest';
import { SpaceBackdrop } from './backdrop/SpaceBackdrop';
import { watchLeftovers } from './leftovers.fixture';
import { LoginMatter } from './particles/LoginMatter';
import { ServiceScene } from './scenes/ServiceScene';
import { BootSplash } from './title/BootSplash';
import { DotTitle } from './title/DotTitle';

/**
 * The label fills the %s in the test names. The elements are mere descriptions, so the same one
 * can be mounted again and again.
 */
const SURFACES: [string, ReactNode][] = [
  ['the stars', <SpaceBackdrop key="" />],
  ['the sphere', <SpaceBackdrop key="" mode="sphere" />],
  ['the vortex', <SpaceBackdrop key="" mode="vortex" planet />],
  ['the black hole', <SpaceBackdrop key="" mode="blackhole" />],
  ['the glitter', <SpaceBackdrop key="" mode="glitter" />],
  ['the login cloud', <LoginMatter key="" />],
  ['a service scene', <ServiceScene key="" kind="orbits" />],
  ['the dot title', <DotTitle key="" text="ORVANTA" />],
  ['the boot splash', <BootSplash key="" status="Загрузка…" />],
];

let leftovers: ReturnType<typeof watchLeftovers> | undefined;

afterEach(() => {
  leftovers?.end();
  leftovers = undefined;
  // Without this a test that failed while hidden would leave the next surfaces at rest.
  setHidden(false);
  delete document.documentElement.dataset.motion;
  document.body.replaceChildren();
});

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function mount(surface: ReactNode) {
  const container = document.createElement('div');
  container.style.cssText = 'position:relative;width:600px;height:400px';
  document.body.append(container);
  const root = createRoot(container);
  root.render(surface);
  // Gives React time to render and to run the effects.
  await pause(20);
  return {
    isDrawn() {
      const canvases = [...container.querySelectorAll('canvas')];
      // The length is checked because every is also true for an empty list.
      return canvases.length > 0 && canvases.every(hasLight);
    },
    unmount() {
      root.unmount();
      container.remove();
    },
  };
}

/**
 * Any channel above zero counts, alpha included. A canvas that has no 2D context to give counts as
 * dark.
 */
function hasLight(canvas: HTMLCanvasElement): boolean {
  const pixels = canvas.getContext('2d')?.getImageData(0, 0, canvas.width, canvas.height);
  return pixels?.data.some((value) => value > 0) ?? false;
}

function setHidden(hidden: boolean) {
  if (document.hidden === hidden) return;
  // An own property covers the browser's getter, and configurable allows it to be defined again on
  // the way back. Listeners read document.hidden, so the value must change before the event is
  // sent.
  Object.defineProperty(document, 'hidden', { value: hidden, configurable: true });
  document.dispatchEvent(new Event('visibilitychange'));
}

const hasFrameCallback = () => leftovers?.list().includes('frame callback');

it.each(SURFACES)(
  '%s leaves nothing behind after coming and going twenty times',
  async (_, surface) => {
    // React adds a listener of its own to the page with its first root.
    (await mount(null)).unmount();
    leftovers = watchLeftovers();
    for (let round = 0; round < 20; round++) {
      const mounted = await mount(surface);
      // Proves once that the watch sees this surface's animation; otherwise the empty list at the
      // end would mean nothing.
      if (round === 0) await expect.poll(hasFrameCallback).toBe(true);
      mounted.unmount();
    }
    await expect.poll(leftovers.list).toEqual([]);
  },
);

it.each(SURFACES)(
  '%s rests while the page is hidden and goes on afterwards',
  async (_, surface) => {
    leftovers = watchLeftovers();
    const { isDrawn, unmount } = await mount(surface);
    await expect.poll(isDrawn).toBe(true);
    // The browser tells a moment later that it is in view.
    await expect.poll(hasFrameCallback).toBe(true);
    setHidden(true);
    // Not polled on purpose: the callback must be gone by the time the event's listeners have
    // returned, and be back just as promptly below.
    expect(hasFrameCallback()).toBe(false);
    setHidden(false);
    expect(hasFrameCallback()).toBe(true);
    unmount();
  },
);

it.each(SURFACES)('%s is a still picture with the animations off', async (_, surface) => {
  // Set before the mount, so that not even the first frame starts an animation.
  document.documentElement.dataset.motion = 'off';
  leftovers = watchLeftovers();
  const { isDrawn, unmount } = await mount(surface);
  await expect.poll(isDrawn).toBe(true);
  expect(hasFrameCallback()).toBe(false);
  unmount();
});
