/*
 * Turns milliseconds into text for the screen; negative times count as 0.
 */
import { formatClock } from '../kit/format-clock';

export function formatDuration(ms: number): string {
  return formatClock(Math.max(0, ms) / 1000);
}

/** For what is counted down. */
export function formatSeconds(ms: number): string {
  return `${(Math.max(0, ms) / 1000).toFixed(1)} с`;
}
