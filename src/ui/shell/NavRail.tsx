import type { ReactNode } from 'react';
import { IconButton } from '../../kit/IconButton';
import { type ScreenId, type ServiceId, servicesFor } from '../../services/registry';
import { StatusPlanet } from '../../session/status/StatusPlanet';
import { useStatusView } from '../../session/status/store';
import { STATUS_LABELS } from '../../session/status/view';
import { Emblem, Icon } from '../../visuals/icons';
import { badgeText, chatsLabel } from '../parts/unread-badge';
import { hasScreen } from './screens';
import './NavRail.css';

const DESKTOP_RAIL_SERVICES: readonly ServiceId[] = [
  'vpn',
  'link',
  'zerorev',
  'shop',
  'sos',
  'partner',
];

interface NavRailProps {
  screen: ScreenId;
  unread: number;
  onChats: () => void;
  onService: (id: ServiceId) => void;
  onPassport: () => void;
  onRooms: () => void;
}

/** The navigation at the left edge of a desktop window. */
export function NavRail({ screen, unread, ...actions }: NavRailProps) {
  const { state } = useStatusView();
  const status = STATUS_LABELS[state];
  const services = servicesFor('desktop');
  const rail = DESKTOP_RAIL_SERVICES.flatMap(
    (id) => services.find((service) => service.id === id && hasScreen(id)) ?? [],
  );
  return (
    <nav className="nav-rail" aria-label="Разделы">
      <RailButton
        title="Чаты"
        label={chatsLabel(unread)}
        isLit={screen === 'chats'}
        onClick={actions.onChats}
      >
        <Emblem name="chat" size={23} />
        {unread > 0 && <span className="nav-badge">{badgeText(unread)}</span>}
      </RailButton>
      {hasScreen('rooms') && (
        <RailButton title="Dezad" isLit={screen === 'rooms'} onClick={actions.onRooms}>
          <Emblem name="room" size={23} />
        </RailButton>
      )}
      {rail.map(({ id, title, icon, iconSize }) => (
        <RailButton
          key={id}
          title={title}
          isLit={screen === id}
          onClick={() => actions.onService(id)}
        >
          <Icon name={icon} size={iconSize} />
        </RailButton>
      ))}
      <div className="nav-rail-gap" />
      {hasScreen('passport') ? (
        <RailButton
          title={`${status}. Паспорт`}
          label={`${status}, паспорт`}
          isLit={screen === 'passport'}
          onClick={actions.onPassport}
        >
          <StatusPlanet state={state} />
        </RailButton>
      ) : (
        <span className="nav-rail-status" role="img" aria-label={status} title={status}>
          <StatusPlanet state={state} />
        </span>
      )}
      <StatusAnnouncement />
    </nav>
  );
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

interface RailButtonProps {
  title: string;
  label?: string;
  isLit: boolean;
  onClick: () => void;
  children: ReactNode;
}

function RailButton({ title, label = title, isLit, onClick, children }: RailButtonProps) {
  return (
    <IconButton
      title={title}
      aria-label={label}
      aria-current={isLit ? 'page' : undefined}
      onClick={onClick}
    >
      {children}
    </IconButton>
  );
}
