/** The VPN's lines, periods and prices, and what its page says of them. */

export interface VpnLine {
  /**
   * Serves as the React key of the line's card, so it must be unique.
   */
  id: string;
  /** The tier in words, and the line's place among the others. */
  titleRu: string;
  level: string;
  name: string;
  quote: string;
  cite: string;
  blurb: string;
  /**
   * The card prints this number, while the blurb and some features repeat it in words; change them
   * together.
   */
  devices: number;
  /**
   * The price of one month before any discount, in roubles.
   */
  monthlyRub: number;
  /**
   * Shown as an upper limit, and repeated as text in the features.
   */
  trafficGbPerDay: number;
  /**
   * Adds a badge and a style to the card. Nothing enforces that just one line has it.
   */
  recommended: boolean;
  /**
   * The texts are React keys too, so within a line they must not repeat.
   */
  features: readonly string[];
}

export interface VpnPeriod {
  /**
   * Must be at least 1, since vpnPrice divides by it.
   */
  months: number;
  /** The share that a longer period saves. */
  discount: number;
  /**
   * Also identifies the period: the page looks it up by this text and starts with "1 месяц".
   */
  label: string;
  /**
   * Says the discount in words. It isn't computed, so a new discount needs a new hint.
   */
  hint: string;
}

/**
 * The order here is the order of the cards and of the names above the page's heading.
 */
export const VPN_LINES: readonly VpnLine[] = [
  {
    id: 'pelitor',
    name: 'Пелитор',
    level: 'Уровень I / Эконом',
    titleRu: 'Эконом',
    quote: 'Лишнее оставь на берегу – дойдёшь быстрее.',
    cite: 'Пелитор, лоцман',
    blurb:
      'Общий пул маршрутов и средняя скорость, два устройства – экономно на одного, без ощущения дешёвого компромисса.',
    devices: 2,
    monthlyRub: 91,
    trafficGbPerDay: 20,
    recommended: false,
    features: [
      'Основной пул маршрутов Orvanta',
      'Reality · gRPC · Hysteria2 · AmneziaWG',
      'До 20 ГБ трафика в день',
      'Три бесплатных дня',
    ],
  },
  {
    id: 'istrena',
    name: 'Истрена',
    level: 'Уровень II / Комфорт',
    titleRu: 'Комфорт',
    quote: 'Хороша та дорога, о которой не думаешь.',
    cite: 'Истрена, смотрительница путей',
    blurb: 'Отдельный выделенный пул и скорость выше среднего, пять устройств – комфортно на пару.',
    devices: 5,
    monthlyRub: 271,
    trafficGbPerDay: 50,
    recommended: true,
    features: [
      'Более сильный пул по устойчивости',
      'Пять устройств в подписке',
      'До 50 ГБ трафика в день',
      'Лучший баланс цены и мощности',
    ],
  },
  {
    id: 'tavrunek',
    name: 'Таврунек',
    level: 'Уровень III / Глава семьи',
    titleRu: 'Глава семьи',
    quote: 'Сначала усади своих, потом садись сам.',
    cite: 'Таврунек, старший каравана',
    blurb:
      'Абсолютно выделенные ноды без ограничений и максимальная скорость, семь устройств – бизнес для всей семьи.',
    devices: 7,
    monthlyRub: 641,
    trafficGbPerDay: 145,
    recommended: false,
    features: [
      'Самый быстрый пул нод',
      'Меньше пользователей на канал',
      'До 145 ГБ трафика в день',
      'Максимум для тяжёлых задач',
    ],
  },
];

/**
 * Discounts are fractions: 0.07 takes off 7%, as its hint says.
 */
export const VPN_PERIODS: readonly VpnPeriod[] = [
  { months: 1, discount: 0, label: '1 месяц', hint: 'без скидки' },
  { months: 3, discount: 0.07, label: '3 месяца', hint: '−7%' },
  { months: 6, discount: 0.15, label: '6 месяцев', hint: '−15%' },
  { months: 12, discount: 0.33, label: '12 месяцев', hint: '−33%' },
];

export const VPN_LEAD_TEXTS = {
  leadStrong: 'Приватный VPN, который просто работает – быстро и стабильно.',
  manifesto: 'Не ещё один VPN. Держава маршрутов.',
  trialDays: 'Три бесплатных дня в боте',
};

/**
 * Each label is a React key and has to be unique.
 */
export const VPN_HEADLINE_STATS = [
  { value: '30+', label: 'нод в работе' },
  { value: '80+', label: 'серверов' },
  { value: '5', label: 'протоколов' },
];

/**
 * Here the kicker is the key. The values are plain text, so numbers shared with the headline stats
 * have to be kept equal by hand.
 */
export const VPN_FACTS = [
  {
    kicker: 'Инфраструктура',
    value: '30+',
    title: 'Нод в разных сетях и географиях',
    text: 'Разные хостеры, ASN и реальные точки присутствия. Orvanta растёт как распределённая система.',
  },
  {
    kicker: 'Выдача',
    value: '80+',
    title: 'Сервера в подписке',
    text: 'Каждая нода отдаёт три транспорта для разных условий прохождения.',
  },
  {
    kicker: 'Наблюдение',
    value: 'RF',
    title: 'Мониторинг 24/7',
    text: 'Постоянно проверяем реальную скорость и стабильность соединения через туннель – не декоративный пинг.',
  },
  {
    kicker: 'Протоколы',
    value: '05',
    title: 'Reality · gRPC · Hysteria2 · AmneziaWG · Shadowsocks',
    text: 'Несколько протоколов – для максимальной скорости и стабильного соединения.',
  },
  {
    kicker: 'Принцип',
    value: '∞',
    title: 'Маршрут меняется. Связь – нет.',
    text: 'Задача Orvanta – следить за качеством и автоматически перестраивать маршрут, чтобы соединение всегда было быстрым.',
  },
];

/** In whole roubles. */
export function vpnPrice(monthlyRub: number, months: number, discount: number) {
  // Rounded once, after the discount, so that fractions don't pile up over the months.
  const total = Math.round(monthlyRub * months * (1 - discount));
  // The monthly price comes from the rounded total and is for display only; multiplying it back
  // may miss the total. For 91 roubles over three months at 7% off, the total is 253.89, so 254,
  // and a month is 84.67, so 85, yet 85 × 3 = 255.
  return { total, perMonth: Math.round(total / months) };
}
