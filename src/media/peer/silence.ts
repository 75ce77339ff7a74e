import type { MediaEngine } from './engine';

/** Long before the browser says that the path has gone. */
const SILENCE_MS = 1_000;
const LOOK_MS = 250;

/** Whether somebody who was heard is heard no more. Packets come in pauses of a talk, too. */
export function isSilent({ pc }: MediaEngine): boolean {
  const sources = pc.getReceivers().flatMap((receiver) => receiver.getSynchronizationSources());
  const now = performance.timeOrigin + performance.now();
  return sources.length > 0 && sources.every(({ timestamp }) => now - timestamp >= SILENCE_MS);
}

/** Tells each time when a voice has gone, until `life` ends. */
export function watchSilence(engine: MediaEngine, life: AbortSignal, tell: () => void): void {
  let isGone = false;
  const timer = setInterval(() => {
    const wasGone = isGone;
    isGone = isSilent(engine);
    if (isGone && !wasGone) tell();
  }, LOOK_MS);
  life.addEventListener('abort', () => clearInterval(timer));
}
