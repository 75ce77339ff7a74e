import { badgeText } from './unread-badge';
import './UnreadBadge.css';

/** On the corner of a button whose name tells the number as well. */
export function UnreadBadge({ count }: { count: number }) {
  return (
    count > 0 && (
      <span className="nav-badge" aria-hidden="true">
        {badgeText(count)}
      </span>
    )
  );
}
