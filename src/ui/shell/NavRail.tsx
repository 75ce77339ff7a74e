import { Fragment } from 'react';
import { openCabinView } from '../../cabins/ui/open-cabin-view';
import { RailCallWidget } from '../../cabins/ui/RailCallWidget';
import { IconButton } from '../../kit/IconButton';
import type { ScreenId } from '../../services/registry';
import { useStatusView } from '../../session/status/store';
import { STATUS_LABELS } from '../../session/status/view';
import { UnreadBadge } from '../parts/UnreadBadge';
import { chatsLabel } from '../parts/unread-badge';
import { SCREENS } from './screens';
import './NavRail.css';

export interface NavigationProps {
  /** The one whose button is lit. */
  screen: ScreenId;
  unread: number;
  onOpen: (screen: ScreenId) => void;
}

/** The navigation at the left edge of a desktop window. */
export function NavRail({ screen, unread, onOpen }: NavigationProps) {
  const { state } = useStatusView();
  const status = STATUS_LABELS[state];
  const names: Record<string, { title: string; label: string } | undefined> = {
    chats: { title: 'Чаты', label: chatsLabel(unread) },
    passport: { title: `${status}. Паспорт`, label: `${status}, паспорт` },
  };
  return (
    <nav className="nav-rail" aria-label="Разделы">
      {SCREENS.filter(({ rail }) => rail).map(({ id, title, rail }) => (
        <Fragment key={id}>
          {id === 'passport' && <RailCallWidget onOpenCabin={() => openCabin(onOpen)} />}
          <IconButton
            className={id === 'passport' ? 'nav-rail-end' : undefined}
            title={names[id]?.title ?? title}
            aria-label={names[id]?.label ?? title}
            aria-current={id === screen ? 'page' : undefined}
            onClick={() => onOpen(id)}
          >
            {rail}
            {id === 'chats' && <UnreadBadge count={unread} />}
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
