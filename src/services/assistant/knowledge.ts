import { SUPPORT_CHAT_URL } from '../../platform/build';
import { SHOP_BOT_HANDLE, VPN_BOT_LINK } from '../outside';
import type { ScreenId } from '../registry';

export type HelpTarget =
  { kind: 'screen'; screen: ScreenId } | { kind: 'settings'; section: string };

export interface HelpTopic {
  id: string;
  title: string;
  /** Beginnings of words, or of several in a row; with a blank at the end, whole words. */
  keywords: readonly string[];
  answer: string;
  /** Says it instead where Telegram can be bound. */
  relayAnswer?: string;
  target: HelpTarget;
  /** No jokes about it. */
  factual?: boolean;
}

const screen = (id: ScreenId): HelpTarget => ({ kind: 'screen', screen: id });

/** Everything the assistant knows. Of two topics that fit equally, the first is meant. */
export const HELP_TOPICS: readonly HelpTopic[] = [
  {
    id: 'chats',
    title: 'Чаты и звонки',
    keywords: [
      ...['чат', 'сообщен', 'переписк', 'звон', 'позвон', 'видео', 'групп', 'файл', 'фото'],
      ...['голосов', 'написат', 'пишут', 'отправ', 'камер', 'стикер', 'кружоч', 'непрочитан'],
      ...['добавить друг', 'добавить контакт', 'контакт', 'подруг', 'картинк', 'документ'],
      ...['бесед', 'переписыв', 'наговор'],
    ],
    answer:
      'Чаты – переписка с семьёй на вашем домене, с шифрованием на устройствах. Звонок – кнопка трубки в шапке чата; там же видео, а с компьютера – показ экрана.',
    target: screen('chats'),
  },
  {
    id: 'rooms',
    title: 'Dezad: голосовые каюты',
    keywords: [
      ...['дезад', 'кают', 'комнат', 'голос', 'микрофон', 'разговор', 'войти в кают'],
      ...['войти в голос', 'войти в разговор', 'музык', 'вместе', 'канал', 'трек'],
      ...['диджей', 'tunora'],
    ],
    answer:
      'Тап по каюте – вы в разговоре со всеми, кто там. Назад разговор не рвёт, выйти – красная трубка. Музыка – кнопка-динамик. В списке только свои каюты. Вход – пинкод из 4 цифр.',
    target: screen('rooms'),
  },
  {
    id: 'passport',
    title: 'Паспорт и Telegram',
    keywords: [
      ...['паспорт', 'профил', 'аккаунт', 'телеграм', 'telegram', 'привяз', 'id '],
      ...['выйти из', 'мой адрес', 'мой ник', 'мое имя', 'разлогин'],
    ],
    answer: `Паспорт – ваша карточка: имя, ID и связь; там же «Параметры». Открывается планетой слева внизу. Привязать Telegram пока нельзя${VPN_BOT_LINK && ': подписки и покупки – в самих ботах'}.`,
    relayAnswer:
      'Паспорт – ваша карточка: имя, ID, связь и привязка Telegram; там же «Параметры». Открывается планетой слева внизу. Привязка нужна, чтобы подписки и покупки из ботов появлялись в приложении.',
    target: screen('passport'),
    factual: true,
  },
  {
    id: 'services',
    title: 'Сервисы и «Заработать»',
    keywords: [
      ...['сервис', 'заработ', 'партн', 'реферал', 'ссылк', 'ctrl k', 'все разделы'],
      ...['что тут есть', 'что умеет', 'возможност'],
    ],
    answer:
      'Сервисы – квадраты в центре нижней панели (на компьютере ещё Ctrl K). Там всё, кроме чатов и паспорта.',
    target: screen('services'),
  },
  {
    id: 'vpn',
    title: 'VPN',
    keywords: ['vpn', 'впн', 'туннел', 'подписк', 'сервер', 'интернет', 'блокир', 'обход'],
    answer: `В разделе VPN – линии и цены.${VPN_BOT_LINK && ' Оформление и оплата – в боте.'} Приложение само туннель не включает.`,
    target: screen('vpn'),
    factual: true,
  },
  {
    id: 'link',
    title: 'Link – экран и файлы',
    keywords: [
      ...['link', 'линк', 'удал', 'экран', 'помоч', 'рабочий стол', 'подключ', 'файл', 'монитор'],
      ...['pin ', 'пин ', 'пинкод', 'управля', 'чужой компьютер'],
    ],
    answer:
      'Link открывает компьютер по номеру и PIN, если на нём включён доступ без подтверждения. На вкладке Link ник нажимают дважды: начнётся соединение и откроется окно. Если PIN подошёл, экран, файлы и управление работают сразу. Доступ можно выключить совсем или закрыть одному человеку – на той же вкладке. С выключенным доступом сеанс ждёт кнопки «Принять», а мышь включают кнопкой. Телефоном управлять нельзя. Экран можно показать и в звонке с компьютера.',
    target: screen('link'),
    factual: true,
  },
  {
    id: 'zerorev',
    title: 'Zerorev – заметки',
    keywords: [
      'zerorev',
      'зерорев',
      'замет',
      'идея ',
      'идеи ',
      'идею ',
      'граф ',
      'карта связ',
      'карту связ',
      'записать',
      'список дел',
    ],
    answer: 'Zerorev – заметки на этом устройстве со связями [[вот так]] и картой связей.',
    target: screen('zerorev'),
  },
  {
    id: 'shop',
    title: 'Магазин',
    keywords: ['shop', 'магаз', 'купит', 'покуп', 'товар', 'подписк', 'гифт', 'подарочн'],
    answer: `Магазин – цифровые товары.${SHOP_BOT_HANDLE && ` Покупка, оплата и история заказов – в боте ${SHOP_BOT_HANDLE}.`}`,
    relayAnswer: `Магазин – цифровые товары.${SHOP_BOT_HANDLE && ` Покупка и оплата в боте ${SHOP_BOT_HANDLE}; с привязанным Telegram история покупок появится здесь.`}`,
    target: screen('shop'),
    factual: true,
  },
  {
    id: 'sos',
    title: 'SOS – помощь',
    keywords: [
      ...['sos ', 'сос ', 'помощ', 'сломал', 'не работает', 'аудит', 'поддерж', 'техпод'],
      ...['не включается', 'завис', 'тормоз'],
    ],
    answer: `SOS – помощь людям с техникой и аудит для компаний.${SUPPORT_CHAT_URL && ' Выберите тему – откроется Telegram с готовым текстом, отправляете вы сами.'}`,
    target: screen('sos'),
    factual: true,
  },
  {
    id: 'look',
    title: 'Вид и шрифт',
    keywords: [
      ...['тема ', 'тему ', 'темы ', 'темн', 'цвет', 'дизайн', 'оформлен', 'шрифт'],
      ...['вид ', 'анимац', 'пастел', 'магия'],
      ...['металлик', 'крупн', 'буквы', 'мелк', 'обои'],
    ],
    answer:
      'Темы, шрифт крупных надписей и анимации – во вкладке «Вид» здесь или в Параметрах → «Облик». У каждой темы свои цвета и шрифт.',
    target: { kind: 'settings', section: 'look' },
  },
  {
    id: 'security',
    title: 'Шифрование',
    keywords: [
      ...['шифр', 'ключ', 'omemo', 'омемо', 'безопас', 'приват', 'прочита', 'подслуш', 'отпечат'],
      ...['новый телефон', 'новом телефон', 'новый компьютер', 'новом компьютер', 'перенест'],
      ...['замок', 'замочек', 'может читать', 'читать', 'не читал', 'прочитает'],
      ...['расшифр', 'не расшифр', 'не провер'],
    ],
    answer:
      'Сообщения шифруются на устройствах участников. Ключи и доверие к устройствам – в Параметрах → «Шифрование».',
    target: { kind: 'settings', section: 'encryption' },
    factual: true,
  },
];

/** All topics, with the answers that are true here. */
export function helpTopicsFor(relayConfigured: boolean): readonly HelpTopic[] {
  // Its bot confirms the binding.
  if (!relayConfigured || !VPN_BOT_LINK) return HELP_TOPICS;
  return HELP_TOPICS.map((topic) => ({ ...topic, answer: topic.relayAnswer ?? topic.answer }));
}
