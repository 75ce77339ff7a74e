import { useEffect, useLayoutEffect } from 'react';
import { Button } from '../../kit/Button';
import { setGuestMode } from '../../services/guest-mode';
import { PassportScreen } from '../../services/passport/PassportScreen';
import {
  HOME_SCREEN,
  isServiceScreen,
  type ScreenId,
  type ServiceId,
} from '../../services/registry';
import { useStatusView } from '../../session/status/store';
import { SpaceBackdrop } from '../../visuals/backdrop/SpaceBackdrop';
import { Icon, type IconName } from '../../visuals/icons';
import { useNavigation } from '../parts/navigation';
import { wireBackButton } from './back';
import { MobileBottomBar, mobileTabFor } from './MobileBottomBar';
import { NavRail } from './NavRail';
import { ServicePlace, ServicesPlace } from './ServicePlaces';
import { ShellOverlays } from './ShellOverlays';

/** "family" and "link-locked" say what an account is needed for. */
type GuestScreen = 'services' | 'passport' | 'family' | 'link-locked' | { service: ServiceId };

/** What a guest gets in place of a screen of the signed-in application. */
function guestDestination(screen: ScreenId): GuestScreen {
  if (screen === 'services' || screen === 'passport') return screen;
  if (screen === 'link') return 'link-locked';
  return isServiceScreen(screen) ? { service: screen } : 'family';
}

/** The services and a passport, for people without an account. */
export function GuestShell() {
  const { screen, isPhone, show } = useNavigation();
  const { state } = useStatusView();
  useEffect(wireBackButton, []);
  // Before anything is painted.
  useLayoutEffect(() => {
    show('services');
    return () => show(HOME_SCREEN);
  }, [show]);

  const destination = guestDestination(screen);
  const lit = lightFor(destination);
  const actions = {
    onChats: () => show('chats'),
    onRooms: () => show('rooms'),
    onPassport: () => show('passport'),
  };
  return (
    <>
      <div className="app-shell orvanta-home">
        {screen === 'passport' && <SpaceBackdrop density={0.85} />}
        {!isPhone && <NavRail screen={lit} unread={0} onService={show} {...actions} />}
        <div className="chat-list" />
        <main className="app-shell-main">
          <GuestArea destination={destination} />
        </main>
        {isPhone && (
          <MobileBottomBar
            on={mobileTabFor(lit)}
            offline={false}
            planet={state}
            unread={0}
            onServices={() => show('services')}
            {...actions}
          />
        )}
      </div>
      <ShellOverlays />
    </>
  );
}

function GuestArea({ destination }: { destination: GuestScreen }) {
  switch (destination) {
    case 'services':
      return <ServicesPlace />;
    case 'passport':
      return <PassportScreen displayName="Гость" domain="" jid="" onLogout={leaveGuestMode} />;
    case 'family':
      return (
        <AccountNeeded icon="chat" title="Чаты, Dezad и звонки – для семьи">
          Они работают внутри пространства семьи. Войдите в аккаунт семьи, и они откроются здесь же.
        </AccountNeeded>
      );
    case 'link-locked':
      return (
        <AccountNeeded icon="link" title="Link – для аккаунта семьи">
          Номер, PIN и доступ без подтверждения включаются после входа.
        </AccountNeeded>
      );
    default:
      return <ServicePlace />;
  }
}

interface AccountNeededProps {
  icon: IconName;
  title: string;
  children: string;
}

function AccountNeeded({ icon, title, children }: AccountNeededProps) {
  return (
    <div className="no-chat account-needed">
      <Icon name={icon} size={40} />
      <h2>{title}</h2>
      <p>{children}</p>
      <Button kind="primary" onClick={leaveGuestMode}>
        Войти в аккаунт
      </Button>
    </div>
  );
}

/** The login screen takes the place of the services. */
function leaveGuestMode(): void {
  setGuestMode(false);
}

function lightFor(destination: GuestScreen): ScreenId {
  if (typeof destination === 'object') return destination.service;
  if (destination === 'family') return 'chats';
  return destination === 'passport' ? destination : 'services';
}
