/** What people choose for their place on the map. */
export interface GeoIcon {
  /** How it is stored, and told to others. */
  readonly id: string;
  readonly emoji: string;
  readonly label: string;
  /** One of the house. */
  readonly isOurs: boolean;
  /** Written over the picture. */
  readonly badge?: string;
}

type Row = readonly [id: string, emoji: string, label: string];

// biome-ignore format: a table
const OURS: readonly Row[] = [
  ['poop', '💩', 'Кака'],
  ['planet', '🪐', 'Планета'],
  ['moya', '❤️', 'МОЯ'],
  ['lemon', '🍋', 'Лимон'],
  ['jeep', '🚙', 'Джип'],
  ['bike', '🚲', 'Велосипед'],
  ['chair', '♿', 'Коляска'],
  ['earth', '🌍', 'Земля'],
  ['rocket', '🚀', 'Ракета'],
  ['star', '⭐', 'Звезда'],
  ['ufo', '🛸', 'НЛО'],
];

// biome-ignore format: a table
const OTHERS: readonly Row[] = [
  ['heart', '💖', 'Сердце'], ['kiss', '💋', 'Поцелуй'], ['fire', '🔥', 'Огонь'],
  ['crown', '👑', 'Корона'], ['diamond', '💎', 'Алмаз'], ['rose', '🌹', 'Роза'],
  ['tulip', '🌷', 'Тюльпан'], ['sunfl', '🌻', 'Подсолнух'], ['cat', '🐱', 'Кот'],
  ['dog', '🐶', 'Пёс'], ['fox', '🦊', 'Лиса'], ['bear', '🐻', 'Медведь'], ['panda', '🐼', 'Панда'],
  ['lion', '🦁', 'Лев'], ['tiger', '🐯', 'Тигр'], ['wolf', '🐺', 'Волк'], ['rabbit', '🐰', 'Заяц'],
  ['mouse', '🐭', 'Мышь'], ['frog', '🐸', 'Лягушка'], ['unicorn', '🦄', 'Единорог'],
  ['dragon', '🐉', 'Дракон'], ['owl', '🦉', 'Сова'], ['penguin', '🐧', 'Пингвин'],
  ['dolphin', '🐬', 'Дельфин'], ['whale', '🐋', 'Кит'], ['car', '🚗', 'Машина'],
  ['taxi', '🚕', 'Такси'], ['bus', '🚌', 'Автобус'], ['tram', '🚋', 'Трамвай'],
  ['train', '🚆', 'Поезд'], ['metro', '🚇', 'Метро'], ['plane', '✈️', 'Самолёт'],
  ['heli', '🚁', 'Вертолёт'], ['ship', '🚢', 'Корабль'], ['sail', '⛵', 'Парус'],
  ['scooter', '🛴', 'Скутер'], ['moto', '🏍️', 'Мото'], ['skate', '🛹', 'Скейт'],
  ['run', '🏃', 'Бег'], ['walk', '🚶', 'Шаг'], ['ski', '⛷️', 'Лыжи'], ['snowb', '🏂', 'Сноуборд'],
  ['coffee', '☕', 'Кофе'], ['tea', '🍵', 'Чай'], ['pizza', '🍕', 'Пицца'],
  ['burger', '🍔', 'Бургер'], ['sushi', '🍣', 'Суши'], ['cake', '🎂', 'Торт'],
  ['donut', '🍩', 'Пончик'], ['icecream', '🍦', 'Мороженое'], ['wine', '🍷', 'Вино'],
  ['beer', '🍺', 'Пиво'], ['champagne', '🍾', 'Шампанское'], ['apple', '🍎', 'Яблоко'],
  ['peach', '🍑', 'Персик'], ['grape', '🍇', 'Виноград'], ['chili', '🌶️', 'Перец'],
  ['sun', '☀️', 'Солнце'], ['moon', '🌙', 'Луна'], ['cloud', '☁️', 'Облако'],
  ['rain', '🌧️', 'Дождь'], ['snow', '❄️', 'Снег'], ['storm', '⛈️', 'Гроза'],
  ['rainbow', '🌈', 'Радуга'], ['comet', '☄️', 'Комета'], ['alien', '👽', 'Пришелец'],
  ['robot', '🤖', 'Робот'], ['ghost', '👻', 'Призрак'], ['skull', '💀', 'Череп'],
  ['devil', '😈', 'Чертёнок'], ['angel', '😇', 'Ангел'], ['cool', '😎', 'Крутой'],
  ['think', '🤔', 'Думает'], ['sleep', '😴', 'Спит'], ['party', '🥳', 'Тусовка'],
  ['cry', '😢', 'Плачет'], ['lol', '😂', 'Смех'], ['wink', '😉', 'Подмиг'], ['home', '🏠', 'Дом'],
  ['office', '🏢', 'Офис'], ['school', '🏫', 'Школа'], ['hospital', '🏥', 'Больница'],
  ['church', '⛪', 'Храм'], ['tent', '⛺', 'Палатка'], ['pin', '📍', 'Метка'],
  ['flag', '🚩', 'Флаг'], ['target', '🎯', 'Цель'], ['key', '🔑', 'Ключ'], ['lock', '🔒', 'Замок'],
  ['gift', '🎁', 'Подарок'], ['balloon', '🎈', 'Шар'], ['camera', '📷', 'Камера'],
  ['phone', '📱', 'Телефон'], ['laptop', '💻', 'Ноут'], ['game', '🎮', 'Игры'],
  ['music', '🎵', 'Музыка'], ['guitar', '🎸', 'Гитара'], ['mic', '🎤', 'Микрофон'],
  ['book', '📚', 'Книги'], ['pen', '✏️', 'Карандаш'], ['money', '💰', 'Деньги'],
  ['bomb', '💣', 'Бомба'], ['zap', '⚡', 'Молния'], ['drop', '💧', 'Капля'],
  ['leaf', '🍃', 'Лист'], ['tree', '🌳', 'Дерево'], ['cactus', '🌵', 'Кактус'],
  ['mushroom', '🍄', 'Гриб'], ['spider', '🕷️', 'Паук'], ['bug', '🐞', 'Божья'],
  ['bee', '🐝', 'Пчела'], ['butterfly', '🦋', 'Бабочка'],
];

const BADGES: Readonly<Record<string, string>> = { moya: 'МОЯ' };

/** In the order in which they are offered. */
export const GEO_ICONS: readonly GeoIcon[] = [...OURS, ...OTHERS].map(
  ([id, emoji, label], index) => ({
    ...{ id, emoji, label, isOurs: index < OURS.length },
    ...(BADGES[id] && { badge: BADGES[id] }),
  }),
);

const byId = new Map(GEO_ICONS.map((icon) => [icon.id, icon]));

/** The first one for a name that nobody knows. */
export function geoIconById(id: string | undefined): GeoIcon {
  return byId.get(id ?? '') ?? (GEO_ICONS[0] as GeoIcon);
}
