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
    const drawnAt: number[] = [];
    const draw = (_: number, nowMs: number) => drawnAt.push(nowMs);
    makeSurface({ frameIntervalMs: () => 100, draw });
    const { steps } = makeSurface();
    await expect.poll(() => drawnAt.length).toBeGreaterThan(4);
    expect(steps.length).toBeGreaterThan(drawnAt.length);
    const gaps = drawnAt.slice(1).map((at, index) => at - (drawnAt[index] ?? 0));
    expect(Math.min(...gaps)).toBeGreaterThan(95);

    const stalledUntil = performance.now() + 120;
    while (performance.now() < stalledUntil);
    await expect.poll(() => Math.max(...steps)).toBe(50);
  });

  it('draws a surface at rest once, and again after a change of size, look or content', async () => {
    let moves = false;
    const lookChanged = vi.fn();
    const { box, steps, surface, resize } = makeSurface({ moves: () => moves, lookChanged });
    await expect.poll(() => steps).toEqual([0]);
    await pause(100);
    expect(steps).toEqual([0]);
    box.style.width = '120px';
    await expect.poll(() => steps).toEqual([0, 0]);
    expect(resize).toHaveBeenLastCalledWith(expect.objectContaining({ width: 120, height: 50 }));
    surface.redraw();
    expect(steps).toHaveLength(3);
    moves = true;
    document.documentElement.dataset.motion = 'full';
    await expect.poll(() => steps.length).toBeGreaterThan(5);
    expect(lookChanged).toHaveBeenCalledOnce();
  });

  it('stands still while too little of it is on screen', async () => {
    const { box, steps } = makeSurface({ visibleShare: 0.5 });
    await expect.poll(() => steps.length).toBeGreaterThan(2);
    box.style.transform = 'translateX(-70px)';
    const drawnIn100Ms = async () => {
      const before = steps.length;
      await pause(100);
      return steps.length - before;
    };
    await expect.poll(drawnIn100Ms).toBe(0);
  });

  it('keeps the others moving when one surface fails', async () => {
    const reported = vi.spyOn(window, 'reportError').mockImplementation(() => {});
    const broken = vi.fn(() => {
      throw new Error('no context');
    });
    makeSurface({ draw: broken });
    const { steps } = makeSurface();
    await expect.poll(() => steps.length).toBeGreaterThan(2);
    expect(broken).toHaveBeenCalledOnce();
    expect(reported).toHaveBeenCalledOnce();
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
