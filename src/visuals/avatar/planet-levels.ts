type PlanetKind =
  | 'dust'
  | 'rock'
  | 'comet'
  | 'moon'
  | 'planet'
  | 'gas'
  | 'star'
  | 'compact'
  | 'hole'
  | 'quasar'
  | 'galaxy'
  | 'universe';

export interface PlanetLevel {
  /** From 1 to 25. */
  level: number;
  key: string;
  nameRu: string;
  kind: PlanetKind;
  /** Colour at the lit centre. */
  core: string;
  /** Colour of the rim, of rings, beams and craters. */
  edge: string;
  /** Strength of the halo, from 0 to 1. */
  glow: number;
  /** Read for gas planets only: a black hole always has its ring. */
  ring: boolean;
  /** How many dots are scattered, for the kinds made of dots. */
  particles: number;
}

const ROWS: [string, string, PlanetKind, string, string, number, boolean, number][] = [
  ['cosmic-dust', 'космическая пыль', 'dust', '#9c9084', '#4a433c', 0.04, false, 40],
  ['micrometeoroid', 'микрометеороид', 'dust', '#b5a89a', '#5a524a', 0.05, false, 28],
  ['meteoroid', 'метеороид', 'rock', '#8a705c', '#3a2e26', 0, false, 0],
  ['asteroid', 'астероид', 'rock', '#6d5c4e', '#2b241e', 0, false, 0],
  ['comet', 'комета', 'comet', '#f3f8fc', '#6ec0dc', 0.28, false, 36],
  ['moon', 'луна', 'moon', '#d0cbc2', '#7c7872', 0.03, false, 0],
  ['dwarf-planet', 'карликовая планета', 'planet', '#e2c4a4', '#8f684e', 0.04, false, 0],
  ['rocky-planet', 'каменная планета', 'planet', '#c47a4e', '#5e3a2a', 0.05, false, 0],
  ['ocean-world', 'планета-океан', 'planet', '#0f6eae', '#8ed4f0', 0.1, false, 0],
  ['super-earth', 'суперземля', 'planet', '#2f7d68', '#16332c', 0.08, false, 0],
  ['ice-giant', 'ледяной гигант', 'gas', '#c6f4f6', '#3e8eae', 0.16, true, 0],
  ['gas-giant', 'газовый гигант', 'gas', '#f3d29a', '#c56b38', 0.14, true, 0],
  ['brown-dwarf', 'коричневый карлик', 'gas', '#8a4034', '#2a1414', 0.24, false, 0],
  ['red-dwarf', 'красный карлик', 'star', '#ff5c36', '#a31810', 0.78, false, 0],
  ['sun-like-star', 'солнцеподобная звезда', 'star', '#fff4cc', '#f0a820', 0.97, false, 0],
  ['giant-star', 'звезда-гигант', 'star', '#ffb45c', '#e05514', 0.9, false, 0],
  ['supergiant', 'сверхгигант', 'star', '#ff643c', '#9c160e', 0.88, false, 0],
  ['neutron-star', 'нейтронная звезда', 'compact', '#e7f2ff', '#3d74f0', 0.8, false, 0],
  ['magnetar', 'магнетар', 'compact', '#f7f8ff', '#6a48ff', 1, false, 0],
  ['stellar-black-hole', 'звёздная чёрная дыра', 'hole', '#0c0b10', '#ff8a38', 0.4, true, 6],
  [
    'intermediate-black-hole',
    'промежуточная чёрная дыра',
    'hole',
    '#08070c',
    '#ffb56a',
    0.46,
    true,
    8,
  ],
  [
    'supermassive-black-hole',
    'сверхмассивная чёрная дыра',
    'hole',
    '#050508',
    '#ffd7a0',
    0.55,
    true,
    12,
  ],
  ['quasar', 'квазар', 'quasar', '#fffdf4', '#4e62ff', 1, false, 18],
  ['galaxy', 'галактика', 'galaxy', '#ffd7a6', '#7f93d8', 0.4, false, 36],
  [
    'observable-universe',
    'наблюдаемая вселенная',
    'universe',
    '#f3ddc0',
    '#1c1438',
    0.28,
    false,
    40,
  ],
];

const PLANET_LEVELS: readonly PlanetLevel[] = ROWS.map(
  ([key, nameRu, kind, core, edge, glow, ring, particles], index) => ({
    level: index + 1,
    key,
    nameRu,
    kind,
    core,
    edge,
    glow,
    ring,
    particles,
  }),
);

/** The nearest of the 25 levels; what is no number counts as the first. */
export function planetLevel(level?: number): PlanetLevel {
  const number = Number.isFinite(level) ? Math.round(level as number) : 1;
  const index = Math.min(Math.max(number, 1), PLANET_LEVELS.length) - 1;
  return PLANET_LEVELS[index] as PlanetLevel;
}
