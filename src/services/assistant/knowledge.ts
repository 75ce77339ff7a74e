import { SUPPORT_CHAT_URL } from '../../platform/build';
import { detectPlatform, isMobileShell } from '../../platform/detect';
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
      ...['бесед', 'переписыв', 'наговор', 'показать экран', 'показ экран'],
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
      ...[
        'link',
        'линк',
        'удаленн',
        'экран',
        'помоч',
        'рабочий стол',
        'подключ',
        'файл',
        'монитор',
      ],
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
      ...['металлик', 'обои'],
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
      ...['новый ноут', 'новом ноут', 'другой телефон', 'другой компьютер'],
      ...['замок', 'замочек', 'может читать', 'читать', 'не читал', 'прочитает'],
      ...['расшифр', 'не расшифр', 'не провер'],
    ],
    answer:
      'Сообщения шифруются на устройствах участников. Ключи и доверие к устройствам – в Параметрах → «Шифрование».',
    target: { kind: 'settings', section: 'encryption' },
    factual: true,
  },
];

/** What people ask who can hardly read: no page of the application helps them. */
export const SMALL_LETTERS = [
  ...['букв', 'мелк', 'крупн', 'размер шрифт', 'размер текст', 'текст больше', 'шрифт больше'],
  ...['плохо виж', 'плохо видно', 'ничего не виж'],
];

export const SMALL_LETTERS_ANSWER = `Размера букв в самом приложении нет: в «Облике» меняются тема и шрифт заголовков. Крупнее всё сразу делает ${enlarger()}.`;

/** Questions whose words would lead astray. They have no button of their own. */
export const SPECIAL_TOPICS: readonly HelpTopic[] = [
  {
    id: 'volume',
    title: 'Уведомления',
    keywords: [
      ...['рингтон', 'мелоди', 'громкость звон', 'громкость уведом', 'громкость сообщ'],
      ...['звук звон', 'звук уведом', 'звук сообщ', 'звонок громче', 'звонок тише'],
    ],
    answer: 'Звуки и громкость звонка и сообщений – в Параметрах → «Уведомления».',
    target: { kind: 'settings', section: 'notifications' },
  },
  {
    id: 'line',
    title: 'Проверка связи',
    keywords: [
      ...['нет интернет', 'нет связи', 'нет сети', 'пропал интернет', 'пропала связь'],
      ...['не отправляется', 'не уходит', 'не уходят', 'не доходит', 'не доходят'],
    ],
    answer:
      'Что мешает, скажет «Проверка связи» в Параметрах. Сообщения, которые не ушли, отправятся сами, как только связь вернётся.',
    target: { kind: 'settings', section: 'general' },
  },
];

function enlarger(): string {
  if (detectPlatform() === 'desktop') {
    return 'Windows: Параметры → Система → Дисплей → «Масштаб»';
  }
  return isMobileShell()
    ? 'сам телефон: в настройках экрана есть «Масштаб» или «Размер изображения»'
    : 'браузер: Ctrl и «+»';
}

/** All topics, with the answers that are true here. */
export function helpTopicsFor(canBind: boolean): readonly HelpTopic[] {
  if (!canBind) return HELP_TOPICS;
  return HELP_TOPICS.map((topic) => ({ ...topic, answer: topic.relayAnswer ?? topic.answer }));
}
