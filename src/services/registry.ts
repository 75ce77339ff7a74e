import { SUPPORT_CHAT_URL } from '../platform/build';
import type { IconName } from '../visuals/icons';
import type { SceneKind } from '../visuals/scenes/draw-scene';
import { SHOP_BOT_LINK, VPN_BOT_LINK } from './outside';

export interface ServiceEntry {
  id: ServiceId;
  title: string;
  icon: IconName;
  /** Size of the icon on the desktop rail, in pixels. */
  iconSize: number;
  /** The line above the page's title. */
  kicker: string;
  /** One line that says what the service is for. */
  lead: string;
  /** Says it instead where Telegram can be bound, because then the bot's data are shown too. */
  relayLead?: string;
  order: number;
  mobile: boolean;
  desktop: boolean;
  /** What moves behind the page's title. */
  scene: SceneKind;
}

export type ServiceId = 'partner' | 'vpn' | 'link' | 'zerorev' | 'shop' | 'sos';

/** What the main area can show. */
export type ScreenId = 'chats' | 'passport' | 'services' | 'rooms' | ServiceId;

export const HOME_SCREEN = 'chats' satisfies ScreenId;

const EVERYWHERE = { mobile: true, desktop: true };

const SERVICES: readonly ServiceEntry[] = [
  {
    id: 'partner',
    title: 'Заработать',
    icon: 'ingot',
    iconSize: 20,
    kicker: 'Партнёрка',
    lead: `Ставки и пример кабинета.${VPN_BOT_LINK && ' Ссылка VPN – в боте.'}`,
    order: 5,
    ...EVERYWHERE,
    scene: 'waves',
  },
  {
    id: 'vpn',
    title: 'VPN',
    icon: 'shield',
    iconSize: 19,
    kicker: 'Сеть',
    lead: 'Линии, сроки и цены.',
    relayLead: 'Подписка, сроки и линии – ваш VPN из бота.',
    order: 10,
    ...EVERYWHERE,
    scene: 'orbits',
  },
  {
    id: 'link',
    title: 'Link',
    icon: 'link',
    iconSize: 20,
    kicker: 'Устройства',
    lead: 'С компьютера по номеру и PIN, если доступ включён. На вкладке ник нажимают дважды. Экран, файлы и управление. Кому не надо, тот выключит у себя.',
    order: 20,
    ...EVERYWHERE,
    scene: 'rings',
  },
  {
    id: 'zerorev',
    title: 'Zerorev',
    icon: 'notes',
    iconSize: 20,
    kicker: 'Знания',
    lead: 'Заметки и связи между ними.',
    order: 30,
    ...EVERYWHERE,
    scene: 'graph',
  },
  {
    id: 'shop',
    title: 'Магазин',
    icon: 'bag',
    iconSize: 20,
    kicker: 'Покупки',
    lead: `Цифровые товары.${SHOP_BOT_LINK && ' Покупка – в боте.'}`,
    relayLead: 'Покупки и заказы из бота магазина.',
    order: 40,
    ...EVERYWHERE,
    scene: 'ledger',
  },
  {
    id: 'sos',
    title: 'SOS',
    icon: 'warning',
    iconSize: 20,
    kicker: 'Помощь',
    lead: SUPPORT_CHAT_URL
      ? 'Выберите задачу – поможем компании или человеку.'
      : 'С чем помогают компаниям и людям.',
    order: 50,
    ...EVERYWHERE,
    scene: 'pulse',
  },
];

const FIXED_SCREENS: readonly string[] = ['chats', 'passport', 'services', 'rooms'];

/** The services that a shell offers, in their order. */
export function servicesFor(platform: 'mobile' | 'desktop'): ServiceEntry[] {
  return SERVICES.filter((entry) => entry[platform]).toSorted((a, b) => a.order - b.order);
}

export function findService(id: ServiceId): ServiceEntry {
  return SERVICES.find((entry) => entry.id === id) as ServiceEntry;
}

/** What its line says, also with what the bots report where Telegram can be bound. */
export function serviceLead({ lead, relayLead }: ServiceEntry, canBind: boolean): string {
  return (canBind && relayLead) || lead;
}

export function isServiceScreen(screen: unknown): screen is ServiceId {
  return SERVICES.some(({ id }) => id === screen);
}

export function isScreenId(value: unknown): value is ScreenId {
  return FIXED_SCREENS.includes(String(value)) || isServiceScreen(value);
}
