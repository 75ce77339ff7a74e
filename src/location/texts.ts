const SECOND_MS = 1000;

export function formatDistance(meters: number): string {
  if (meters < 1000) return `${Math.round(meters)} м`;
  return `${(meters / 1000).toFixed(meters < 10_000 ? 1 : 0)} км`;
}

/** How long somebody needs for it at this speed. */
export function formatEta(meters: number, kmh: number): string {
  const exact = (meters / 1000 / kmh) * 60;
  if (exact < 1) return '<1 мин';
  const minutes = Math.round(exact);
  return minutes < 60 ? `${minutes} мин` : `${Math.floor(minutes / 60)} ч ${minutes % 60} мин`;
}

/** How far somebody is, and how soon one is there. */
export function formatWay(meters: number): string {
  const [onFoot, byCar] = [formatEta(meters, 5), formatEta(meters, 40)];
  return `${formatDistance(meters)} · пешком ${onFoot} · на машине ${byCar}`;
}

export function formatAgo(ageMs: number): string {
  const seconds = Math.max(0, Math.round(ageMs / SECOND_MS));
  if (seconds < 5) return 'сейчас';
  return seconds < 60 ? `${seconds} сек назад` : `${Math.round(seconds / 60)} мин назад`;
}

/** Empty for somebody who stands. */
export function formatSpeed(metersPerSecond: number | undefined): string {
  return metersPerSecond !== undefined && metersPerSecond >= 0.4 ? inKmh(metersPerSecond) : '';
}

export function formatMaxSpeed(metersPerSecond: number | undefined): string {
  return metersPerSecond !== undefined && metersPerSecond >= 0.5
    ? inKmh(metersPerSecond)
    : 'пока нет';
}

const inKmh = (metersPerSecond: number): string => `${Math.round(metersPerSecond * 3.6)} км/ч`;
