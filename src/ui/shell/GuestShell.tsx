import { useEffect, useLayoutEffect } from 'react';
import { AssistantPanel } from '../../services/assistant/AssistantPanel';
import { closeAssistant } from '../../services/assistant/voice';
import { HOME_SCREEN, type ScreenId } from '../../services/registry';
import { SpaceBackdrop } from '../../visuals/backdrop/SpaceBackdrop';
import { useNavigation } from '../parts/navigation';
import { wireBackButton } from './back';
import { FamilyNeeded, LinkNeedsAccount } from './GuestPlaces';
import { MobileBottomBar } from './MobileBottomBar';
import { NavRail } from './NavRail';
import { ShellOverlays } from './ShellOverlays';
import { findScreen, hasScreen } from './screens';

/** The services and a passport, for people without an account. */
export function GuestShell() {
  const { screen, isPhone, show } = useNavigation();
  useEffect(wireBackButton, []);
  // Before anything is painted.
  useLayoutEffect(() => {
    show('services');
    return () => {
      show(HOME_SCREEN);
      closeAssistant();
    };
  }, [show]);

  const Place = findScreen(screen)?.Guest ?? FamilyNeeded;
  const navigation = { screen: litFor(screen), unread: {}, onOpen: show };
  return (
    <>
      <div className="app-shell orvanta-home">
        {screen === 'passport' && <SpaceBackdrop density={0.85} />}
        {!isPhone && <NavRail {...navigation} />}
        <div className="chat-list" />
        <main className="app-shell-main">
          <Place key={screen} id={screen} />
        </main>
        {isPhone && <MobileBottomBar {...navigation} />}
      </div>
      <ShellOverlays />
      {/* Whoever has no account has no settings either. */}
      <AssistantPanel isThere={(to) => to.kind === 'screen' && hasScreen(to.screen)} />
    </>
  );
}

/** Whatever needs an account is lit as that from which one comes to it. */
function litFor(screen: ScreenId): ScreenId {
  const Guest = findScreen(screen)?.Guest;
  if (!Guest) return 'chats';
  return Guest === LinkNeedsAccount ? 'services' : screen;
}
