/*
 * Holds the wording that the household views share: names, labels of kinds and clock times.
 */
import { personPrefs } from '../people';
import type { RoomsParticipant } from '../types';

/** What the user calls somebody. */
export function nameOf({ self, peerId, name }: RoomsParticipant): string {
  // An empty nickname falls through to the person's own name; the user's own entry skips the
  // nickname altogether.
  return (!self && personPrefs(peerId).nickname) || name;
}

export const KIND_LABELS = { voice: 'Голос', watch: 'Смотрим вместе' } as const;

export const KINDS = [
  { id: 'voice', name: KIND_LABELS.voice },
  { id: 'watch', name: KIND_LABELS.watch },
] as const;

const clockTime = new Intl.DateTimeFormat('ru-RU', { hour: '2-digit', minute: '2-digit' });

export function formatClockTime(time: number): string {
  return clockTime.format(time);
}
