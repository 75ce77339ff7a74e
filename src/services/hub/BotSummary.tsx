import { formatMoment } from '../formats';
import type { PassportService } from '../relay/snapshot';
import './BotSummary.css';

/** What a bot reports of the user. */
export function BotSummary({ summary }: { summary: PassportService }) {
  const label = `Из бота: ${summary.title}`;
  return (
    <section className="service-card bot-summary" aria-label={label}>
      <h3>{label}</h3>
      {summary.stats.length > 0 && (
        <dl>
          {summary.stats.map((stat, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a bot may send the same twice
            <div key={index}>
              <dt>{stat.label}</dt>
              <dd>{stat.value}</dd>
            </div>
          ))}
        </dl>
      )}
      {summary.items.length > 0 && (
        <ul>
          {summary.items.map(({ title, meta, at }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two purchases may read the same
            <li key={index}>
              <b>{title}</b>
              {meta && <span>{meta}</span>}
              {at && <time>{at}</time>}
            </li>
          ))}
        </ul>
      )}
      {summary.updatedAt && <small>Бот обновил: {readableTime(summary.updatedAt)}</small>}
    </section>
  );
}

/** Whatever else a bot writes there is shown as it is. */
function readableTime(text: string): string {
  const timeMs = Date.parse(text);
  return Number.isNaN(timeMs) ? text : formatMoment(timeMs);
}
