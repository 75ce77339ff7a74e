const WEEKDAYS_SHORT = ['вс', 'пн', 'вт', 'ср', 'чт', 'пт', 'сб'];
const MONTHS = [
  'января',
  'февраля',
  'марта',
  'апреля',
  'мая',
  'июня',
  'июля',
  'августа',
  'сентября',
  'октября',
  'ноября',
  'декабря',
];
const DAY_MS = 24 * 3_600_000;

/** Equal for two times of the same day, and only compared. */
export function dayKey(timeMs: number): string {
  const date = new Date(timeMs);
  return `${date.getFullYear()}-${date.getMonth()}-${date.getDate()}`;
}

/** The head of a day's messages. */
export function dayLabel(timeMs: number, nowMs = Date.now()): string {
  const age = daysBetween(nowMs, timeMs);
  if (age <= 0) return 'Сегодня';
  if (age === 1) return 'Вчера';
  const date = new Date(timeMs);
  const day = `${date.getDate()} ${MONTHS[date.getMonth()]}`;
  return isSameYear(timeMs, nowMs) ? day : `${day} ${date.getFullYear()}`;
}

export function clockHHMM(timeMs: number): string {
  const date = new Date(timeMs);
  return `${pad2(date.getHours())}:${pad2(date.getMinutes())}`;
}

/** When a chat was last active, as short as it can be said. */
export function chatTimeLabel(timeMs: number | undefined, nowMs = Date.now()): string {
  if (timeMs === undefined || !Number.isFinite(timeMs)) return '';
  const age = daysBetween(nowMs, timeMs);
  if (age <= 0) return clockHHMM(timeMs);
  if (age === 1) return 'вчера';
  const date = new Date(timeMs);
  if (age < 7) return WEEKDAYS_SHORT[date.getDay()] ?? '';
  const day = `${pad2(date.getDate())}.${pad2(date.getMonth() + 1)}`;
  return isSameYear(timeMs, nowMs) ? day : `${day}.${pad2(date.getFullYear() % 100)}`;
}

/** Rounded, because a day in which the clocks change isn't 24 hours long. */
function daysBetween(todayMs: number, timeMs: number): number {
  return Math.round((startOfDay(todayMs) - startOfDay(timeMs)) / DAY_MS);
}

function startOfDay(timeMs: number): number {
  return new Date(timeMs).setHours(0, 0, 0, 0);
}

function isSameYear(a: number, b: number): boolean {
  return new Date(a).getFullYear() === new Date(b).getFullYear();
}

function pad2(number: number): string {
  return String(number).padStart(2, '0');
}
