import { RailCallWidget } from '../../cabins/ui/RailCallWidget';
import { IconButton } from '../../kit/IconButton';
import { UnreadBadge } from '../../kit/UnreadBadge';
import { unreadLabel } from '../../kit/unread-badge';
import { useStatusView } from '../../session/status/store';
import { STATUS_LABELS } from '../../session/status/view';
import { type NavigationProps, openCabin, StatusAnnouncement } from './NavRail';
import { SCREENS, tabOf } from './screens';
import './MobileBottomBar.css';

/** The navigation at the lower edge of a phone. */
export function MobileBottomBar({ screen, unread, onOpen }: NavigationProps) {
  const { state } = useStatusView();
  const trouble = state === 'ok' ? null : `Паспорт. ${STATUS_LABELS[state]}`;
  return (
    <nav className="bottom-bar" aria-label="Разделы">
      <RailCallWidget onOpenCabin={() => openCabin(onOpen)} />
      <div className="bottom-bar-tabs">
        {SCREENS.filter(({ tab }) => tab)
          .toReversed()
          .map(({ id, title, tab }) => (
            <IconButton
              key={id}
              className="bottom-bar-tab"
              title={(id === 'passport' && trouble) || unreadLabel(title, unread[id] ?? 0)}
              aria-current={id === tabOf(screen) ? 'page' : undefined}
              onClick={() => onOpen(id)}
            >
              {tab}
              <UnreadBadge count={unread[id] ?? 0} />
            </IconButton>
          ))}
      </div>
      <StatusAnnouncement />
    </nav>
  );
}
