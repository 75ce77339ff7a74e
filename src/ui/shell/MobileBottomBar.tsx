import { RailCallWidget } from '../../cabins/ui/RailCallWidget';
import { IconButton } from '../../kit/IconButton';
import { useStatusView } from '../../session/status/store';
import { STATUS_LABELS } from '../../session/status/view';
import { UnreadBadge } from '../parts/UnreadBadge';
import { chatsLabel } from '../parts/unread-badge';
import { type NavigationProps, openCabin, StatusAnnouncement } from './NavRail';
import { SCREENS, tabOf } from './screens';
import './MobileBottomBar.css';

/** The navigation at the lower edge of a phone. */
export function MobileBottomBar({ screen, unread, onOpen }: NavigationProps) {
  const { state } = useStatusView();
  const labels: Record<string, string | undefined> = {
    chats: chatsLabel(unread),
    passport: state === 'ok' ? undefined : `Паспорт. ${STATUS_LABELS[state]}`,
  };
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
              title={labels[id] ?? title}
              aria-current={id === tabOf(screen) ? 'page' : undefined}
              onClick={() => onOpen(id)}
            >
              {tab}
              {id === 'chats' && <UnreadBadge count={unread} />}
            </IconButton>
          ))}
      </div>
      <StatusAnnouncement />
    </nav>
  );
}
