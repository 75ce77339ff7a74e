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
  /** What moves behind the page's title. */
  scene: SceneKind;
}

export type ServiceId = 'partner' | 'vpn' | 'link' | 'zerorev' | 'shop' | 'sos';

/** What the main area can show. The shell has the table of all; a service's screen has its name. */
export type ScreenId = string;

export const HOME_SCREEN: ScreenId = 'chats';

/** As they follow each other wherever several are shown. */
export const SERVICES: readonly ServiceEntry[] = [
  {
    id: 'vpn',
    title: 'VPN',
    icon: 'shield',
    iconSize: 19,
    kicker: 'Сеть',
    lead: 'Линии, сроки и цены.',
    relayLead: 'Подписка, сроки и линии – ваш VPN из бота.',
    scene: 'orbits',
  },
  {
    id: 'link',
    title: 'Link',
    icon: 'link',
    iconSize: 20,
    kicker: 'Устройства',
    lead: 'С компьютера по номеру и PIN, если доступ включён. На вкладке ник нажимают дважды. Экран, файлы и управление. Кому не надо, тот выключит у себя.',
    scene: 'rings',
  },
  {
    id: 'zerorev',
    title: 'Zerorev',
    icon: 'notes',
    iconSize: 20,
    kicker: 'Знания',
    lead: 'Заметки и связи между ними.',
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
    scene: 'pulse',
  },
  {
    id: 'partner',
    title: 'Заработать',
    icon: 'ingot',
    iconSize: 20,
    kicker: 'Партнёрка',
    lead: `Ставки и пример кабинета.${VPN_BOT_LINK && ' Ссылка VPN – в боте.'}`,
    scene: 'waves',
  },
];

export function findService(id: ServiceId): ServiceEntry {
  return SERVICES.find((entry) => entry.id === id) as ServiceEntry;
}

/** What its line says, also with what the bots report where Telegram can be bound. */
export function serviceLead(
  { lead, relayLead }: Pick<ServiceEntry, 'lead' | 'relayLead'>,
  canBind: boolean,
): string {
  return (canBind && relayLead) || lead;
}
