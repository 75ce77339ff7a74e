/** Hours, minutes and seconds of something that plays or is recorded; hours only where there are any. */
export function formatClock(seconds: number): string {
  if (!(Number.isFinite(seconds) && seconds >= 0)) return '0:00';
  const minutes = Math.floor(seconds / 60);
  const rest = twoDigits(Math.floor(seconds) % 60);
  if (minutes < 60) return `${minutes}:${rest}`;
  return `${Math.floor(minutes / 60)}:${twoDigits(minutes % 60)}:${rest}`;
}

function twoDigits(value: number): string {
  return String(value).padStart(2, '0');
}
