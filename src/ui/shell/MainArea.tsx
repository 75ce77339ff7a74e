import { useSession } from '../../chats/store';
import { jidDomain, jidLocal } from '../../common/jid';
import { RoomsScreen } from '../../household/RoomsScreen';
import { useSettings } from '../../platform/settings';
import { isServiceScreen, type ScreenId } from '../../services/registry';
import { Icon } from '../../visuals/icons';
import { ChatPane } from '../chat/ChatPane';
import { askToLogOut } from '../settings/log-out';
import { backTarget, useNavigation } from './navigation';
import { shellSlots } from './slots';
import { goTo } from './window-events';

/** The screen that the navigation has chosen, or the open chat. */
export function MainArea() {
  const screen = useNavigation((navigation) => navigation.screen);
  const isPhone = useNavigation((navigation) => navigation.isPhone);
  const hasChat = useSession((session) => session.activeJid !== null);
  if (screen !== 'chats') return <OtherScreen screen={screen} />;
  if (hasChat) return <ChatPane />;
  return isPhone ? null : <NoChat />;
}

function OtherScreen({ screen }: { screen: Exclude<ScreenId, 'chats'> }) {
  const { cabins: Cabins, services: Services, service: Service, passport: Passport } = shellSlots;
  const { show } = useNavigation.getState();
  if (isServiceScreen(screen)) {
    return Service && <Service id={screen} onBack={() => show('services')} />;
  }
  switch (screen) {
    case 'rooms':
      return Cabins && <RoomsScreen music={<Cabins onBack={leaveRooms} />} />;
    case 'services':
      return (
        Services && (
          <Services onOpen={(id) => (id === 'map' ? shellSlots.openPeopleMap?.() : goTo(id))} />
        )
      );
    case 'passport':
      return Passport && <PassportPlace Passport={Passport} />;
    default:
      return screen satisfies never;
  }
}

function PassportPlace({ Passport }: { Passport: NonNullable<typeof shellSlots.passport> }) {
  const jid = useSession((session) => session.jid ?? '');
  return (
    <Passport
      displayName={jidLocal(jid) || 'Me'}
      domain={jidDomain(jid)}
      jid={jid}
      onLogout={askToLogOut}
      onSettings={() => useSettings.getState().setOpen(true)}
    />
  );
}

function NoChat() {
  return (
    <div className="no-chat">
      <Icon name="satellite" size={40} />
      <h2>Orvanta</h2>
      <p>Выберите диалог слева</p>
    </div>
  );
}

function leaveRooms(): void {
  const { screenBeforeRooms, show } = useNavigation.getState();
  show(backTarget('rooms', screenBeforeRooms) ?? 'services');
}
