/*
 * Draws the results of a self-check as a list, with an icon and a class by each one's level.
 */
import { Button } from '../../kit/Button';
import { STATUS_REPORT_ICONS } from '../../session/status/view';
import type { SelfCheckItem } from './report';
import './CheckResults.css';

interface CheckResultsProps {
  results: readonly SelfCheckItem[];
  label?: string;
}

/**
 * A row's key is its name and detail together, so no two results may share both. Advice is left
 * out at level 'ok' even if an item has it; a button is shown at any level.
 */
export function CheckResults({ results, label = 'Проверка связи' }: CheckResultsProps) {
  return (
    <ul className="check-results" aria-label={label}>
      {results.map(({ name, level, detail, chats, advice, button }) => (
        <li key={name + detail} className={level}>
          <span>{STATUS_REPORT_ICONS[level]}</span>
          <p>
            <b>{name}</b> {detail}
            {chats && `, не вошли: ${chats.map((chat) => `«${chat}»`).join(', ')}`}{' '}
            {advice && level !== 'ok' && <em>{advice}</em>}
          </p>
          {button && <Button onClick={button.press}>{button.name}</Button>}
        </li>
      ))}
    </ul>
  );
}
