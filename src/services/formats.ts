/** Numbers and dates as the services' pages write them. */

export const NO_BREAK_SPACE = '\u00a0';

const numbers = new Intl.NumberFormat('ru', { maximumFractionDigits: 3 });

const longDate = new Intl.DateTimeFormat('ru', {
  day: 'numeric',
  month: 'long',
  year: 'numeric',
  timeZone: 'UTC',
});

const shortMoment = new Intl.DateTimeFormat('ru', {
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
});

export function formatInteger(value: number): string {
  // Adding nothing turns a negative zero into a plain one.
  return numbers.format(Math.round(value) + 0);
}

export function formatRubles(value: number): string {
  return `${formatInteger(value)}${NO_BREAK_SPACE}₽`;
}

export function formatPercent(value: number): string {
  return `${numbers.format(value)}${NO_BREAK_SPACE}%`;
}

/** Day and time in this device's zone. */
export function formatMoment(timeMs: number): string {
  return shortMoment.format(timeMs);
}

/** Writes out a date such as 2026-09-10; any other text stays as it is. */
export function formatLongDate(text: string): string {
  const [year = Number.NaN, month = Number.NaN, day = Number.NaN] = text.split('-').map(Number);
  const date = Date.UTC(year, month - 1, day);
  return Number.isNaN(date) ? text : longDate.format(date);
}
