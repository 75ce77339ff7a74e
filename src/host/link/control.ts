import { setTimeout as sleep } from 'node:timers/promises';
import { createHeldInput, type InputOrder } from './held-input';

/** What injects input: one process for as long as control is on. */
export interface InputProcess {
  /** Whether it has come so far that it can inject; false when it ended before. */
  readonly ready: Promise<boolean>;
  /** Whether it has injected everything until its end. */
  readonly ended: Promise<boolean>;
  write(order: InputOrder): void;
  /** How many orders it has yet to carry out. */
  waiting(): number;
  /** It ends by itself after the last order. */
  finish(): void;
  kill(): void;
}

/** An old computer takes long for the first start after a while. */
const START_LIMIT_MS = 20_000;
/** One that can't run, or isn't allowed to, isn't started for each move of the pointer. */
const RESTART_GAP_MS = 3_000;
const HELPER_KILL_DELAY_MS = 400;
/** Whatever waits is still carried out when control goes off. */
const MOST_WAITING = 200;
/** A move can be spared sooner than what is pressed. */
const MOST_WAITING_FOR_MOVE = 100;

export type Control = ReturnType<typeof takeControl>;

/** Control over pointer and keys, from the moment in which it goes on until everything is let go. */
export function takeControl(startProcess: () => InputProcess) {
  const held = createHeldInput();
  let current = start();

  function start() {
    const process = startProcess();
    const started = { process, atMs: performance.now(), isReady: false, hasEnded: false };
    process.ready.then((isReady) => {
      started.isReady = isReady;
      // Whatever a lost process has left pressed.
      if (isReady && started === current) write(held.takeAllReleases());
    });
    process.ended.then(() => {
      started.hasEnded = true;
    });
    return started;
  }

  function write(orders: InputOrder[]): void {
    for (const order of orders) current.process.write(order);
  }

  return {
    ready: Promise.race([current.process.ready, sleep(START_LIMIT_MS, false, { ref: false })]),

    /** False where the order is lost: a process that still starts would carry it out too late. */
    inject(order: InputOrder): boolean {
      if (current.hasEnded && performance.now() - current.atMs > RESTART_GAP_MS) current = start();
      const { process, isReady, hasEnded } = current;
      if (!isReady || hasEnded) return false;
      const most = order.op === 'move' ? MOST_WAITING_FOR_MOVE : MOST_WAITING;
      if (process.waiting() >= most && !held.isRelease(order)) return false;
      held.note(order);
      process.write(order);
      return true;
    },

    /** Of all buttons and keys. */
    letGo(): void {
      if (current.isReady && !current.hasEnded) write(held.takeReleases());
    },

    async end(): Promise<void> {
      if (await finish(current.process, held.takeReleases(), HELPER_KILL_DELAY_MS)) return;
      // It hung, was gone, or had too much to do: anything may still be pressed.
      const releases = held.takeAllReleases();
      if (releases.length > 0) await finish(startProcess(), releases, START_LIMIT_MS);
    },
  };
}

async function finish(process: InputProcess, orders: InputOrder[], limitMs: number) {
  for (const order of orders) process.write(order);
  process.finish();
  const stopWaiting = new AbortController();
  const { signal } = stopWaiting;
  const late = sleep(limitMs, false, { signal }).catch(() => false);
  const hasInjected = await Promise.race([process.ended, late]);
  stopWaiting.abort();
  if (!hasInjected) process.kill();
  return hasInjected;
}
