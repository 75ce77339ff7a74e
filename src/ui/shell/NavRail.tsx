import { Fragment } from 'react';
import { openCabinView } from '../../cabins/ui/open-cabin-view';
import { RailCallWidget } from '../../cabins/ui/RailCallWidget';
import { IconButton } from '../../kit/IconButton';
import { UnreadBadge } from '../../kit/UnreadBadge';
import { unreadLabel } from '../../kit/unread-badge';
import type { ScreenId } from '../../services/registry';
import { useStatusView } from '../../session/status/store';
import { STATUS_LABELS } from '../../session/status/view';
import { SCREENS } from './screens';
import './NavRail.css';

export interface NavigationProps {
  /** The one whose button is lit. */
  screen: ScreenId;
  /** How many messages wait behind a button. */
  unread: Readonly<Record<ScreenId, number>>;
  onOpen: (screen: ScreenId) => void;
}

/** The navigation at the left edge of a desktop window. */
export function NavRail({ screen, unread, onOpen }: NavigationProps) {
  const { state } = useStatusView();
  const status = STATUS_LABELS[state];
  return (
    <nav className="nav-rail" aria-label="Разделы">
      {SCREENS.filter(({ rail }) => rail).map(({ id, title, rail }) => (
        <Fragment key={id}>
          {id === 'passport' && <RailCallWidget onOpenCabin={() => openCabin(onOpen)} />}
          <IconButton
            className={id === 'passport' ? 'nav-rail-end' : undefined}
            title={id === 'passport' ? `${status}. Паспорт` : title}
            aria-label={
              id === 'passport' ? `${status}, паспорт` : unreadLabel(title, unread[id] ?? 0)
            }
            aria-current={id === screen ? 'page' : undefined}
            onClick={() => onOpen(id)}
          >
            {rail}
            <UnreadBadge count={unread[id] ?? 0} />
          </IconButton>
        </Fragment>
      ))}
      <StatusAnnouncement />
    </nav>
  );
}

/** Leads to the cabins, and there into the open one. */
export function openCabin(onOpen: NavigationProps['onOpen']): void {
  onOpen('rooms');
  openCabinView();
}

/** Says aloud what a person should know or do; all else is only shown. */
export function StatusAnnouncement() {
  const { state } = useStatusView();
  return (
    <span className="nav-announcement" aria-live="polite">
      {state === 'offline' || state === 'human' ? STATUS_LABELS[state] : ''}
    </span>
  );
}
