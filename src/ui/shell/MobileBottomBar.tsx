import type { ReactNode } from 'react';
import { IconButton } from '../../kit/IconButton';
import type { ScreenId } from '../../services/registry';
import { StatusPlanet } from '../../session/status/StatusPlanet';
import { STATUS_LABELS, type StatusState } from '../../session/status/view';
import { Emblem } from '../../visuals/icons';
import { badgeText, chatsLabel } from '../parts/unread-badge';
import { StatusAnnouncement } from './NavRail';
import { hasScreen } from './screens';
import './MobileBottomBar.css';

const MOBILE_TABS = ['passport', 'services', 'rooms', 'chats'] as const;

export type MobileTab = (typeof MOBILE_TABS)[number];

interface MobileBottomBarProps {
  /** The lit tab. */
  on: MobileTab;
  offline: boolean;
  planet?: StatusState;
  unread: number;
  onPassport: () => void;
  onServices: () => void;
  onChats: () => void;
  onRooms: () => void;
}

/** The tab that a screen belongs to: the pages of the services are part of the services. */
export function mobileTabFor(screen: ScreenId): MobileTab {
  return MOBILE_TABS.find((tab) => tab === screen) ?? 'services';
}

/** The navigation at the lower edge of a phone. */
export function MobileBottomBar(props: MobileBottomBarProps) {
  const { on, offline, planet = offline ? 'offline' : 'ok', unread } = props;
  const status = STATUS_LABELS[planet];
  const tabs: Record<MobileTab, [label: string, icon: ReactNode, onClick: () => void]> = {
    passport: [
      planet === 'ok' ? 'Паспорт' : `Паспорт. ${status}`,
      <StatusPlanet key="" state={planet} size={27} />,
      props.onPassport,
    ],
    services: ['Сервисы', <Emblem key="" name="services" size={25} />, props.onServices],
    rooms: ['Dezad', <Emblem key="" name="room" size={26} />, props.onRooms],
    chats: [chatsLabel(unread), <Emblem key="" name="chat" size={29} />, props.onChats],
  };
  const shown = MOBILE_TABS.filter(hasScreen);
  return (
    <nav className="bottom-bar" aria-label="Разделы">
      {/* A single tab would lead nowhere but here. */}
      {shown.length > 1 && (
        <div className="bottom-bar-tabs">
          {shown.map((tab) => {
            const [label, icon, onClick] = tabs[tab];
            return (
              <IconButton
                key={tab}
                className="bottom-bar-tab"
                title={label}
                aria-current={tab === on ? 'page' : undefined}
                onClick={onClick}
              >
                {icon}
                {tab === 'chats' && unread > 0 && (
                  <span className="nav-badge" aria-hidden="true">
                    {badgeText(unread)}
                  </span>
                )}
              </IconButton>
            );
          })}
        </div>
      )}
      <StatusAnnouncement />
    </nav>
  );
}
