/*
 * Plays the short signals of the rooms, each a row of sine notes whose starts are counted from the
 * beginning of the signal.
 */
import { playTone } from '../alerts/tones';

/** Pitch in hertz, beginning and length in seconds. */
const TONE_PATTERNS = {
  join: [
    [660, 0, 0.09],
    [880, 0.09, 0.12],
  ],
  leave: [
    [660, 0, 0.09],
    [440, 0.09, 0.14],
  ],
  ptt: [[1200, 0, 0.04]],
  ring: [
    [880, 0, 0.18],
    [660, 0.22, 0.18],
    [880, 0.44, 0.18],
    [660, 0.66, 0.18],
  ],
  message: [[990, 0, 0.07]],
} as const;

export function playRoomTone(name: keyof typeof TONE_PATTERNS, volume = 0.12): void {
  for (const [hz, start, length] of TONE_PATTERNS[name]) {
    // All notes are handed over at once; `start` alone spaces them, as in `ring`, where 0.04 s
    // pass between notes.
    playTone({ type: 'sine', hz, volume, start, attack: 0.01, length });
  }
}
