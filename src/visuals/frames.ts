/**
 * The one frame loop of every drawing surface. All surfaces share a single frame callback and a
 * single set of page-wide watchers; with no surface moving there is no callback, and with no
 * surface mounted there is no watcher.
 */

/** The box in whole layout pixels, at least one, and the backing store's pixels for each. */
export interface SurfaceSize {
  width: number;
  height: number;
  pixelRatio: number;
}

export interface SurfaceOptions {
  /** The element whose box the drawing fills. */
  box: Element;
  pixelRatioCap: number;
  /** The most a single frame may advance, however long the pause before it was. */
  stepCapMs: number;
  /** Least time between two drawn frames, asked anew each time. Left out: every display refresh. */
  frameIntervalMs?: () => number;
  /** The share of the box that must be on screen for it to move. Left out: it needn't be seen. */
  visibleShare?: number;
  /** Whether it moves on while nobody uses the window: it shows what happens now, or isn't there yet. */
  isLive?(): boolean;
  /** Whether anything moves. A surface at rest is drawn once after every change, and no more. */
  moves(): boolean;
  /** Fit the backing store. A frame is drawn right after it. */
  resize(size: SurfaceSize): void;
  draw(stepMs: number, nowMs: number): void;
  /** The page's look or motion setting has changed. A frame is drawn right after it. */
  lookChanged?(): void;
}

export interface Surface {
  /** Draws now, and starts moving again if it may. */
  redraw(): void;
  /** Ends the surface for good and releases everything it watched. */
  stop(): void;
}

interface Runner {
  frame(nowMs: number): void;
  wake(): void;
  lookChanged(): void;
  pixelRatioChanged(): void;
}

// Refreshes come a hair early now and then; without this a 60 Hz display would skip every third
// frame of a surface paced at 30.
const REFRESH_JITTER_MS = 2;

const mounted = new Set<Runner>();
const moving = new Set<Runner>();
let pendingFrame = 0;
let isResting = false;
let stopWatchingPage = () => {};

/** Nobody uses the window: what moves only for its beauty stands still. */
export function restSurfaces(rest: boolean): void {
  if (rest === isResting) return;
  isResting = rest;
  forEachMounted((runner) => runner.wake());
}

export function startSurface(options: SurfaceOptions): Surface {
  let size: SurfaceSize | null = null;
  let lastMs = 0;
  let isSeen = options.visibleShare === undefined;
  const mayMove = () => options.moves() && (!isResting || (options.isLive?.() ?? false));

  const runner: Runner = {
    frame(nowMs) {
      const elapsedMs = nowMs - lastMs;
      if (elapsedMs < (options.frameIntervalMs?.() ?? 0) - REFRESH_JITTER_MS) return;
      lastMs = nowMs;
      drawSafely(Math.min(options.stepCapMs, Math.max(0, elapsedMs)), nowMs);
      if (!mayMove()) leave(runner);
    },
    wake() {
      if (!size || document.hidden) {
        leave(runner);
        return;
      }
      lastMs = performance.now();
      if (isSeen && mayMove()) join(runner);
      else leave(runner);
      drawSafely(0, lastMs);
    },
    lookChanged() {
      options.lookChanged?.();
      runner.wake();
    },
    pixelRatioChanged() {
      if (size) applySize(size.width, size.height);
    },
  };

  // One broken surface must neither stop the others nor fail again sixty times a second.
  function drawSafely(stepMs: number, nowMs: number) {
    try {
      options.draw(stepMs, nowMs);
    } catch (error) {
      leave(runner);
      reportError(error);
    }
  }

  function applySize(boxWidth: number, boxHeight: number) {
    const width = Math.max(1, Math.floor(boxWidth));
    const height = Math.max(1, Math.floor(boxHeight));
    const pixelRatio = Math.min(options.pixelRatioCap, window.devicePixelRatio || 1);
    if (size?.width === width && size.height === height && size.pixelRatio === pixelRatio) return;
    size = { width, height, pixelRatio };
    options.resize(size);
    runner.wake();
  }

  const sizeObserver = new ResizeObserver((entries) => {
    const box = entries.at(-1)?.contentRect;
    if (box) applySize(box.width, box.height);
  });
  sizeObserver.observe(options.box);

  const seenObserver =
    options.visibleShare === undefined ? null : watchSeen(options.box, options.visibleShare, seen);
  function seen(now: boolean) {
    if (isSeen === now) return;
    isSeen = now;
    runner.wake();
  }

  if (mounted.size === 0) stopWatchingPage = watchPage();
  mounted.add(runner);

  return {
    redraw: runner.wake,
    stop() {
      sizeObserver.disconnect();
      seenObserver?.disconnect();
      leave(runner);
      if (mounted.delete(runner) && mounted.size === 0) stopWatchingPage();
    },
  };
}

/** Gives the canvas its backing store, so that drawing goes on in layout pixels. */
export function fitCanvas(
  canvas: HTMLCanvasElement,
  context: CanvasRenderingContext2D,
  { width, height, pixelRatio }: SurfaceSize,
): void {
  canvas.width = Math.floor(width * pixelRatio);
  canvas.height = Math.floor(height * pixelRatio);
  context.setTransform(pixelRatio, 0, 0, pixelRatio, 0, 0);
}

function join(runner: Runner) {
  moving.add(runner);
  if (!pendingFrame) pendingFrame = requestAnimationFrame(runFrame);
}

function leave(runner: Runner) {
  moving.delete(runner);
  if (moving.size > 0 || !pendingFrame) return;
  cancelAnimationFrame(pendingFrame);
  pendingFrame = 0;
}

function runFrame(nowMs: number) {
  pendingFrame = requestAnimationFrame(runFrame);
  for (const runner of [...moving]) runner.frame(nowMs);
}

function watchSeen(box: Element, share: number, report: (seen: boolean) => void) {
  const observer = new IntersectionObserver(
    (entries) => {
      const entry = entries.at(-1);
      if (entry) report(entry.isIntersecting && entry.intersectionRatio >= share);
    },
    { threshold: share },
  );
  observer.observe(box);
  return observer;
}

function watchPage(): () => void {
  const controller = new AbortController();
  const { signal } = controller;
  const wakeAll = () => forEachMounted((runner) => runner.wake());

  document.addEventListener('visibilitychange', wakeAll, { signal });
  matchMedia('(prefers-reduced-motion: reduce)').addEventListener('change', wakeAll, { signal });

  // The query names one ratio, so it tells of a single change and is then made anew.
  const watchPixelRatio = () => {
    matchMedia(`(resolution: ${window.devicePixelRatio}dppx)`).addEventListener(
      'change',
      () => {
        forEachMounted((runner) => runner.pixelRatioChanged());
        watchPixelRatio();
      },
      { once: true, signal },
    );
  };
  watchPixelRatio();

  const lookObserver = new MutationObserver(() => {
    forEachMounted((runner) => runner.lookChanged());
  });
  lookObserver.observe(document.documentElement, {
    attributeFilter: ['style', 'data-look', 'data-motion'],
  });

  return () => {
    controller.abort();
    lookObserver.disconnect();
  };
}

function forEachMounted(act: (runner: Runner) => void) {
  for (const runner of [...mounted]) act(runner);
}
