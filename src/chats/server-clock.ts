import { storedText } from '../platform/stored-text';

/** How far this device's clock was ahead of the server's when they were last compared. */
const AHEAD_KEY = 'orvanta.clockAhead.v1';

/** More than what a slow line or several messages in one moment can make of it. */
const INACCURACY_MS = 60_000;

/** What the server's clock said, and the page's own at that moment, which nobody can set. */
let compared: { serverTime: number; pageTime: number } | null = null;
/** Until this run, messages were dated by this device's clock, and neither clock has jumped since. */
let isFirstComparison = false;

/**
 * The server's time, or up to some seconds before it: what an archive has by now isn't later.
 * Whatever is compared with a message's time goes by it, because this device's clock may be wrong,
 * and may be set right at any moment.
 */
export function serverNow(): number {
  if (compared) return Math.round(compared.serverTime + performance.now() - compared.pageTime);
  return Date.now() - (Number(storedText.read(AHEAD_KEY)) || 0);
}

/**
 * Whether a time comes from a clock that was wrong, or from somebody's invention. Until the server
 * has told its time, it's rather this device's clock that is wrong.
 */
export function isFuture(ts: number): boolean {
  return compared !== null && ts > serverNow() + INACCURACY_MS;
}

/**
 * Whether a message's stored time is surely wrong. A small server's clock may be late after a start,
 * and must not change the dates that it gave before.
 */
export function isWrongDate(ts: number): boolean {
  return isFuture(ts) && (isFirstComparison || ts > Date.now() + INACCURACY_MS);
}

/** The time, or now if it is still to come. */
export function notAfterNow(ts: number): number {
  return compared ? Math.min(ts, serverNow()) : ts;
}

/** The page's clock may have stood still while the computer slept; the device's has gone on. */
export function distrustPageClock(): void {
  compared = null;
}

/** Takes the time that the server has just told, or that it tells none. */
export function noteServerTime(utc: string | null | undefined): void {
  const serverTime = Date.parse(utc ?? '');
  const isKnown = Number.isFinite(serverTime);
  const aheadMs = Date.now() - serverTime;
  const knownAhead = storedText.read(AHEAD_KEY);
  if (isKnown) {
    const hasJumped = Math.abs(aheadMs - Number(knownAhead)) > INACCURACY_MS;
    isFirstComparison = knownAhead === null || (isFirstComparison && !hasJumped);
  }
  compared = isKnown ? { serverTime, pageTime: performance.now() } : null;
  storedText.write(AHEAD_KEY, isKnown ? String(aheadMs) : null);
}
