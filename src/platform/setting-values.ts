import { isRecord } from '../common/record';

const MOST_CABIN_PEOPLE = 300;
const LOUDEST = 3;
/** Bots whose tokens became public with older versions. */
const BLOCKED_BOT_IDS: readonly string[] = ['7000000001'];

export type NoiseSuppression = 'off' | 'normal' | 'strong';

/** How one person sounds in cabins; 1 is the normal volume, 3 the loudest. */
export interface CabinPerson {
  volume: number;
  muted: boolean;
}

// Each reader answers undefined for a stored value that must not replace the present one.

export function readBoolean(stored: unknown): boolean | undefined {
  return typeof stored === 'boolean' ? stored : undefined;
}

export function readText(stored: unknown): string | undefined {
  return typeof stored === 'string' ? stored : undefined;
}

export function readTrimmed(stored: unknown): string | undefined {
  return readText(stored)?.trim();
}

export function readName(stored: unknown): string | undefined {
  return readText(stored) || undefined;
}

export function readTexts(stored: unknown): string[] | undefined {
  if (!Array.isArray(stored)) return undefined;
  return stored.filter((entry) => typeof entry === 'string');
}

/** A whole number from 0 to 100. */
export function readPercent(stored: unknown): number | undefined {
  if (typeof stored !== 'number' || !Number.isFinite(stored)) return undefined;
  return Math.min(100, Math.max(0, Math.round(stored)));
}

/** Trust decisions, which only the encryption understands. */
export function readTrustMap(stored: unknown): Record<string, string> | undefined {
  return isRecord(stored) ? (stored as Record<string, string>) : undefined;
}

export function ifText<Value>(read: (stored: string) => Value) {
  return (stored: unknown) => (typeof stored === 'string' ? read(stored) : undefined);
}

export function ifRecord<Value>(read: (stored: Record<string, unknown>) => Value) {
  return (stored: unknown) => (isRecord(stored) ? read(stored) : undefined);
}

export function normalizeNoiseSuppression(stored: unknown): NoiseSuppression {
  return stored === 'off' || stored === 'strong' ? stored : 'normal';
}

/** Keeps who differs from the normal volume, the latest 300 of them. */
export function normalizeCabinPeople(stored: unknown): Record<string, CabinPerson> {
  if (!isRecord(stored)) return {};
  const people: [string, CabinPerson][] = [];
  for (const [id, person] of Object.entries(stored).slice(-MOST_CABIN_PEOPLE)) {
    if (!id || !isRecord(person)) continue;
    const { volume: loudness } = person;
    const isNumber = typeof loudness === 'number' && Number.isFinite(loudness);
    const volume = isNumber ? Math.min(LOUDEST, Math.max(0, loudness)) : 1;
    const muted = person.muted === true;
    if (volume !== 1 || muted) people.push([id, { volume, muted }]);
  }
  return Object.fromEntries(people);
}

/** The user's own bot token, or "" for none and for a blocked one. */
export function usableBotToken(stored: unknown): string {
  const token = readTrimmed(stored) ?? '';
  return BLOCKED_BOT_IDS.includes(token.split(':')[0] ?? '') ? '' : token;
}
