import { afterEach, describe, expect, it, vi } from 'vitest';
import { type Surface, type SurfaceOptions, startSurface } from './frames';
import { watchLeftovers } from './leftovers.fixture';

let surfaces: Surface[] = [];

afterEach(() => {
  for (const surface of surfaces) surface.stop();
  surfaces = [];
  document.body.replaceChildren();
  delete document.documentElement.dataset.motion;
});

function makeSurface(options: Partial<SurfaceOptions> = {}) {
  const box = document.createElement('div');
  box.style.cssText = 'width:100px;height:50px';
  document.body.append(box);
  const steps: number[] = [];
  const resize = vi.fn();
  const surface = startSurface({
    box,
    pixelRatioCap: 2,
    stepCapMs: 50,
    moves: () => true,
    resize,
    draw: (stepMs) => steps.push(stepMs),
    ...options,
  });
  surfaces.push(surface);
  return { box, steps, resize, surface };
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

describe('startSurface', () => {
  it('draws every refresh, paces slower surfaces, and caps a long step', async () => {
    const fast = makeSurface();
    const slow = makeSurface({ frameIntervalMs: () => 100 });
    await pause(500);
    const stalled = performance.now() + 120;
    while (performance.now() < stalled);
    await pause(50);
    expect(fast.steps.length).toBeGreaterThan(15);
    expect(slow.steps.length).toBeGreaterThan(2);
    expect(slow.steps.length).toBeLessThan(9);
    expect(Math.max(...fast.steps)).toBe(50);
  });

  it('draws a surface at rest once, and again after a change of size, look or content', async () => {
    let moves = false;
    const lookChanged = vi.fn();
    const { box, steps, surface, resize } = makeSurface({ moves: () => moves, lookChanged });
    await pause(100);
    expect(steps).toEqual([0]);
    box.style.width = '120px';
    await pause(50);
    expect(steps).toEqual([0, 0]);
    expect(resize).toHaveBeenLastCalledWith(expect.objectContaining({ width: 120, height: 50 }));
    surface.redraw();
    expect(steps).toHaveLength(3);
    moves = true;
    document.documentElement.dataset.motion = 'full';
    await pause(100);
    expect(lookChanged).toHaveBeenCalledOnce();
    expect(steps.length).toBeGreaterThan(5);
  });

  it('stands still while too little of it is on screen', async () => {
    const { box, steps } = makeSurface({ visibleShare: 0.5 });
    await pause(100);
    expect(steps.length).toBeGreaterThan(2);
    box.style.transform = 'translateX(-70px)';
    await pause(100);
    const drawn = steps.length;
    await pause(100);
    expect(steps.length).toBe(drawn);
  });

  it('keeps the others moving when one surface fails', async () => {
    const reported = vi.spyOn(window, 'reportError').mockImplementation(() => {});
    const broken = vi.fn(() => {
      throw new Error('no context');
    });
    makeSurface({ draw: broken });
    const { steps } = makeSurface();
    await pause(100);
    expect(broken).toHaveBeenCalledOnce();
    expect(reported).toHaveBeenCalledOnce();
    expect(steps.length).toBeGreaterThan(2);
    reported.mockRestore();
  });

  it('leaves nothing behind when it stops', async () => {
    const leftovers = watchLeftovers();
    for (let round = 0; round < 20; round++) {
      const { surface } = makeSurface({ visibleShare: 0.1 });
      if (round % 2) await pause(20);
      surface.stop();
    }
    expect(leftovers.list()).toEqual([]);
    leftovers.end();
  });
});
