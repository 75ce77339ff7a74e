import { serverNow } from '../chats/server-clock';
import { Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import type { Fix } from './movement';

const FIRST_FIX_LIMIT_MS = 15_000;
/** So old may a place be that somebody new begins with. */
const FRESH_MS = 10_000;
/** Some receivers tell only of a change: whether a silent one still works shows when it begins anew. */
const SILENCE_MS = 20_000;
/** A receiver that was switched off, or forbidden, may be back. */
const RETRY_MS = 15_000;
/** A silent receiver is asked anew long before: what is older comes from before a sleep. */
const OLD_MS = 40_000;

/** Where this device is, as far as it can tell. */
export interface Position extends Fix {
  /** In degrees. */
  readonly heading?: number;
  /** In metres. */
  readonly altitude?: number;
}

interface Listener {
  onPosition(position: Position): void;
  onTrouble?(trouble: Failure): void;
}

const listeners = new Set<Listener>();
let last: Position | null = null;
/** By the device's clock, because the page's may stand still while the device sleeps. */
let heardAt = Number.NEGATIVE_INFINITY;
let isAwake = false;
let rest = () => {};

/** Whoever has slept since may be anywhere, and told again the last place would look like a new one. */
export function isPlaceRecent(limitMs = OLD_MS): boolean {
  // That clock may be set right, or wrong, at any moment.
  return Math.abs(Date.now() - heardAt) < limitMs;
}

/** All listeners share one receiver, which rests when nobody needs it. Gives the end of listening. */
export function followPosition(listener: Listener): () => void {
  listeners.add(listener);
  // Not at once: the caller doesn't have the end of it yet.
  queueMicrotask(() => {
    if (!listeners.has(listener)) return;
    if (!isAwake) startReceiver();
    else if (last && isPlaceRecent(FRESH_MS)) listener.onPosition(last);
    else if (last) beginAnew();
  });
  return () => {
    if (!listeners.delete(listener) || listeners.size > 0) return;
    isAwake = false;
    rest();
    last = null;
  };
}

/** Fails when the device can't tell, or not soon enough. */
export function findPosition(life: AbortSignal): Promise<Position> {
  return new Promise((resolve, reject) => {
    const end = () => {
      clearTimeout(timer);
      life.removeEventListener('abort', onAbort);
      stop();
    };
    const fail = (reason: unknown) => {
      end();
      reject(reason);
    };
    const onAbort = () => fail(life.reason);
    const timer = setTimeout(() => fail(new Failure('gps_silent')), FIRST_FIX_LIMIT_MS);
    const stop = followPosition({
      onPosition(position) {
        end();
        resolve(position);
      },
      onTrouble: fail,
    });
    life.addEventListener('abort', onAbort);
    if (life.aborted) onAbort();
  });
}

function beginAnew(): void {
  rest();
  startReceiver();
}

function startReceiver(): void {
  const { geolocation } = navigator;
  isAwake = true;
  if (!geolocation) {
    tellTrouble(new Failure('gps_missing'));
    rest = () => {};
    return;
  }
  let next: ReturnType<typeof setTimeout> | undefined;
  const beginAnewAfter = (delayMs: number) => {
    clearTimeout(next);
    next = setTimeout(beginAnew, delayMs);
  };
  const onPosition = ({ coords }: GeolocationPosition) => {
    const { latitude: lat, longitude: lon, speed, heading, accuracy, altitude } = coords;
    last = {
      ...{ lat, lon, ts: serverNow(), accuracy },
      ...(isNumber(speed) && { speed }),
      ...(isNumber(heading) && { heading }),
      ...(isNumber(altitude) && { altitude }),
    };
    heardAt = Date.now();
    beginAnewAfter(SILENCE_MS);
    for (const listener of [...listeners]) listener.onPosition(last);
  };
  const onError = (error: GeolocationPositionError) => {
    appLog.warn('ui', 'geo position', { code: error.code });
    tellTrouble(explain(error));
    // A browser that was refused tells nothing more by itself.
    beginAnewAfter(RETRY_MS);
  };
  const watch = geolocation.watchPosition(onPosition, onError, {
    enableHighAccuracy: true,
    maximumAge: 3000,
    timeout: FIRST_FIX_LIMIT_MS,
  });
  rest = () => {
    clearTimeout(next);
    geolocation.clearWatch(watch);
  };
}

function tellTrouble(trouble: Failure): void {
  for (const { onTrouble } of [...listeners]) onTrouble?.(trouble);
}

function explain({ code }: GeolocationPositionError): Failure {
  if (code === GeolocationPositionError.PERMISSION_DENIED) return new Failure('gps_forbidden');
  if (code === GeolocationPositionError.TIMEOUT) return new Failure('gps_silent');
  return new Failure('gps_lost');
}

/** What a device doesn't know it gives as null, and some as NaN. */
function isNumber(value: number | null): value is number {
  return value !== null && Number.isFinite(value);
}
