// For figures only.
import type { ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { cdp, page } from 'vitest/browser';

const SLOWED = 4;
/**
 * These frames pass unmeasured, so the work of mounting and first drawing stays out of the figure.
 */
const WARM_UP_FRAMES = 20;
const FRAMES = 60;

/** What the page's thread works for one frame, drawing and all, with the processor slowed down. */
export async function measureFrame(surface: ReactNode, slowed = SLOWED): Promise<number> {
  await page.viewport(1180, 760);
  const box = document.body.appendChild(document.createElement('div'));
  box.style.cssText = 'position: fixed; inset: 0; background: #080909';
  const root = createRoot(box);
  root.render(surface);
  // Thread ticks count the time the thread really works, so waiting for the next frame adds
  // nothing.
  await cdp().send('Performance.enable', { timeDomain: 'threadTicks' });
  await cdp().send('Emulation.setCPUThrottlingRate', { rate: slowed });
  await passFrames(WARM_UP_FRAMES);
  // The metric only adds up, so the cost is the difference of two readings: from 130 to 430 ms
  // over 60 frames is 5 ms a frame.
  const before = await readWorkMs();
  await passFrames(FRAMES);
  const after = await readWorkMs();
  await cdp().send('Emulation.setCPUThrottlingRate', { rate: 1 });
  root.unmount();
  box.remove();
  return (after - before) / FRAMES;
}

async function readWorkMs(): Promise<number> {
  const { metrics } = await cdp().send('Performance.getMetrics');
  const work = metrics.find(({ name }) => name === 'TaskDuration');
  // The browser reports seconds. Without the metric the result is NaN, which can't pass for a fast
  // frame.
  return 1000 * (work?.value ?? Number.NaN);
}

async function passFrames(count: number) {
  for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame);
}

/** The least that a moving surface can do. */
export function clearEveryFrame(canvas: HTMLCanvasElement | null) {
  if (!canvas) return;
  canvas.width = canvas.clientWidth;
  canvas.height = canvas.clientHeight;
  const context = canvas.getContext('2d');
  // `pending` holds the newest request, so the cleanup stops the loop at whatever frame it has
  // reached.
  let pending = requestAnimationFrame(function clear() {
    context?.clearRect(0, 0, canvas.width, canvas.height);
    pending = requestAnimationFrame(clear);
  });
  return () => cancelAnimationFrame(pending);
}
