import type { ComponentType, ReactElement } from 'react';
import { CabinsScreen } from '../../cabins/ui/CabinsScreen';
import { CallIntoCabin } from '../../cabins/ui/CallIntoCabin';
import { GroupCallWindow } from '../../calls/group/ui/GroupCallWindow';
import { CallWindow } from '../../calls/ui/CallWindow';
import { currentAccount } from '../../chats/account';
import { findContact } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { RoomsScreen } from '../../household/RoomsScreen';
import { LinkWindows } from '../../link/ui/LinkWindows';
import { GeoLinkOverlay } from '../../location/ui/GeoLinkOverlay';
import { openPeopleMap, PeopleMapOverlay } from '../../location/ui/PeopleMap';
import { BackupGateDialog } from '../../messaging/backup/BackupGateDialog';
import { AssistantPanel } from '../../services/assistant/AssistantPanel';
import { hasPage } from '../../services/pages';
import { type ScreenId, SERVICES, type ServiceEntry } from '../../services/registry';
import { type ServiceRow, ServicesScreen } from '../../services/ServicesScreen';
import { ServiceView } from '../../services/ServiceView';
import { StatusPlanet } from '../../session/status/StatusPlanet';
import { useStatusView } from '../../session/status/store';
import { Emblem, Icon } from '../../visuals/icons';
import { DeviceToCheck } from '../chat/DeviceNotice';
import { useNavigation } from '../parts/navigation';
import { SettingsDialog } from '../settings/SettingsDialog';
import { ChatsPlace } from './ChatsPlace';
import { GuestPassport, LinkNeedsAccount } from './GuestPlaces';
import { PassportPlace } from './PassportPlace';
import { ShellOverlays } from './ShellOverlays';

interface PlaceProps {
  id: ScreenId;
}

/** One place that people go to. A button leads there wherever the place has a picture for one. */
interface Screen {
  id: ScreenId;
  title: string;
  /** In the rail of a desktop window, which shows the places in their order here. */
  rail?: ReactElement;
  /** In the bar of a phone, from right to left. Whatever has no place there belongs to the services. */
  tab?: ReactElement;
  /** In the list of the services. */
  row?: Omit<ServiceRow, 'id' | 'title'>;
  /** Stands beside the list of chats, where others take the whole window. */
  hasList?: boolean;
  Content: ComponentType<PlaceProps>;
  /** What people without an account get in its place; if nothing, they hear that they need one. */
  Guest?: ComponentType<PlaceProps>;
}

export const SCREENS: readonly Screen[] = [
  {
    id: 'chats',
    title: 'Чаты',
    rail: <Emblem name="chat" size={23} />,
    tab: <Emblem name="chat" size={29} />,
    hasList: true,
    Content: ChatsPlace,
  },
  {
    id: 'rooms',
    title: 'Dezad',
    rail: <Emblem name="room" size={23} />,
    tab: <Emblem name="room" size={26} />,
    row: { icon: 'room', lead: 'Голосовые каюты семьи: тап – и вы в разговоре.' },
    hasList: true,
    Content: CabinsPlace,
  },
  {
    id: 'services',
    title: 'Сервисы',
    tab: <Emblem name="services" size={25} />,
    Content: ServicesPlace,
    Guest: ServicesPlace,
  },
  ...SERVICES.filter(({ id }) => hasPage(id)).map(serviceScreen),
  {
    id: 'passport',
    title: 'Паспорт',
    rail: <OwnPlanet />,
    tab: <OwnPlanet size={27} />,
    Content: PassportPlace,
    Guest: GuestPassport,
  },
];

/** What lies over all screens of an account. Each shows itself when it is wanted. */
export const WINDOWS: readonly ComponentType[] = [
  ShellOverlays,
  GeoLinkOverlay,
  PeopleMapOverlay,
  GroupCallWindow,
  () => <CallWindow Invite={CallIntoCabin} />,
  () => <AssistantPanel isThere={(to) => to.kind === 'settings' || hasScreen(to.screen)} />,
  LinkWindows,
  SettingsDialog,
  BackupGateDialog,
];

export function findScreen(id: ScreenId): Screen | undefined {
  return SCREENS.find((screen) => screen.id === id);
}

/** No button leads to a screen that isn't there. */
export function hasScreen(id: ScreenId): boolean {
  return findScreen(id) !== undefined;
}

/** The tab that a screen belongs to. */
export function tabOf(id: ScreenId): ScreenId {
  return findScreen(id)?.tab ? id : 'services';
}

/** Where Back leads from a screen, or null where the way ends. */
export function backTarget(id: ScreenId, screenBeforeRooms: ScreenId): ScreenId | null {
  if (id === 'chats') return null;
  if (id === 'rooms') return screenBeforeRooms;
  return tabOf(id) === id ? 'chats' : 'services';
}

function serviceScreen(service: ServiceEntry): Screen {
  const { id, title, icon, iconSize } = service;
  return {
    id,
    title,
    rail: <Icon name={icon} size={iconSize} />,
    // The banner above the list stands for the partner programme.
    row: id === 'partner' ? undefined : service,
    Content: ServicePlace,
    Guest: id === 'link' ? LinkNeedsAccount : ServicePlace,
  };
}

function ServicePlace({ id }: PlaceProps) {
  const service = SERVICES.find((entry) => entry.id === id);
  const toServices = () => useNavigation.getState().show('services');
  return service && <ServiceView id={service.id} onBack={toServices} />;
}

function CabinsPlace() {
  return <RoomsScreen music={<CabinsScreen Notice={CabinDevices} onBack={leaveCabins} />} />;
}

/** Who hasn't been checked isn't heard in a cabin either. */
function CabinDevices({ room }: { room: BareJid }) {
  const contact = useSession(({ contacts }) => findContact(contacts, room));
  return contact && <DeviceToCheck contact={contact} />;
}

function leaveCabins(): void {
  const { screenBeforeRooms, show } = useNavigation.getState();
  show(screenBeforeRooms);
}

/** It lies over the screens, so it isn't one; who has no account reads why there is none. */
const MAP: ServiceRow = {
  id: 'map',
  title: 'Карта',
  icon: 'globe',
  lead: 'Где сейчас семья – на одной карте.',
};

function ServicesPlace() {
  // Whatever a phone has a tab for comes last.
  const screens = SCREENS.toSorted((a, b) => Number('tab' in a) - Number('tab' in b));
  const rows = screens.flatMap(({ id, title, row }) => (row ? { ...row, id, title } : []));
  const open = (id: ScreenId) => {
    if (id === MAP.id && currentAccount().jid) openPeopleMap();
    else useNavigation.getState().show(id);
  };
  return <ServicesScreen rows={[...rows, MAP]} onOpen={open} />;
}

function OwnPlanet({ size }: { size?: number }) {
  return <StatusPlanet state={useStatusView().state} size={size} />;
}
