import { dayLabel } from '../parts/date-labels';
import { useMinute } from '../parts/useMinute';

/** Stands over the first message of a day. At midnight "today" becomes "yesterday". */
export function DaySeparator({ timeMs }: { timeMs: number }) {
  const label = dayLabel(timeMs, useMinute());
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't hold the day's name
    <div className="msg-day" role="separator" aria-label={label}>
      <span>{label}</span>
    </div>
  );
}
