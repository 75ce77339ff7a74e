import { isRecord } from '../common/record';

/** The first is the fallback, and the order is the order on the screen. */
export const LOOK_PRESETS = [
  {
    id: 'gold',
    name: 'Золотой космос',
    icon: 'sun',
    palette: {
      primary: '#d6ad60',
      secondary: '#f4d99c',
      background: '#080909',
      gradient: true,
      angle: 135,
      glow: 35,
      font: 'mikro',
    },
  },
  {
    id: 'metal',
    name: 'Космос металлик',
    icon: 'gem',
    palette: {
      primary: '#bdcde2',
      secondary: '#819cbd',
      background: '#090d14',
      gradient: true,
      angle: 150,
      glow: 18,
      font: 'mikro',
    },
  },
  {
    id: 'magic',
    name: 'Магия',
    icon: 'spark',
    palette: {
      primary: '#f472b6',
      secondary: '#b680f7',
      background: '#0c0813',
      gradient: true,
      angle: 135,
      glow: 45,
      font: 'mikro',
    },
  },
] as const satisfies readonly { id: string; name: string; icon: string; palette: LookPalette }[];

/** The last is the fallback. A decorative font is for large lettering only. */
export const LOOK_FONTS = [
  { id: 'mikro', name: 'Микро', stack: stackOf('Mikro'), decorative: true },
  { id: 'smes', name: 'Смесь', stack: stackOf('Smes'), decorative: false },
  { id: 'pyl', name: 'Пыль', stack: stackOf('Pyl'), decorative: true },
  { id: 'zvezdy', name: 'Звёзды', stack: stackOf('Zvezdy'), decorative: true },
  { id: 'kod', name: 'Код', stack: stackOf('Kod'), decorative: true },
  { id: 'tochki', name: 'Точки', stack: stackOf('Tochki'), decorative: true },
  { id: 'plain', name: 'Обычный', stack: 'Arial, Helvetica, sans-serif', decorative: false },
] as const;

export const MOTION_LEVELS = [
  { id: 'full', name: 'Полные', hint: 'Звёзды, частицы и живые заставки' },
  {
    id: 'light',
    name: 'Лёгкие',
    hint: 'Меньше частиц и кадров – для слабых компьютеров и батареи',
  },
  { id: 'off', name: 'Выкл.', hint: 'Всё неподвижно, как при «уменьшить движение»' },
] as const;

export type LookPresetId = (typeof LOOK_PRESETS)[number]['id'];
export type LookFont = (typeof LOOK_FONTS)[number];
export type LookFontId = LookFont['id'];
export type MotionLevel = (typeof MOTION_LEVELS)[number]['id'];

export interface LookPalette {
  /** Colours as "#rrggbb" in lower case. */
  primary: string;
  secondary: string;
  background: string;
  gradient: boolean;
  /** In degrees, 0 to 360. */
  angle: number;
  /** In per cent, 0 to 60. */
  glow: number;
  font: LookFontId;
}

/** The chosen preset, and every preset with what the user made of it. */
export interface LookState {
  selected: LookPresetId;
  palettes: Record<LookPresetId, LookPalette>;
}

export function defaultLook(): LookState {
  const palettes = {
    gold: presetPalette('gold'),
    metal: presetPalette('metal'),
    magic: presetPalette('magic'),
  };
  return { selected: 'gold', palettes };
}

/** A copy of the preset as it was made; of the first one for an unknown id. */
export function presetPalette(id: string): LookPalette {
  return { ...(LOOK_PRESETS.find((preset) => preset.id === id) ?? LOOK_PRESETS[0]).palette };
}

export function lookFont(id: string): LookFont {
  return LOOK_FONTS.find((font) => font.id === id) ?? LOOK_FONTS[6];
}

/** The font stack for text that people read. */
export function uiTypeface(id: string): string {
  const font = lookFont(id);
  return (font.decorative ? lookFont('plain') : font).stack;
}

/** A usable look, whatever was stored; what is wrong keeps the preset's value. */
export function normalizeLook(value: unknown): LookState {
  const look = defaultLook();
  if (!isRecord(value)) return look;
  for (const { id } of LOOK_PRESETS) {
    if (value.selected === id) look.selected = id;
    const stored = isRecord(value.palettes) ? value.palettes[id] : undefined;
    if (isRecord(stored)) look.palettes[id] = readPalette(stored, look.palettes[id]);
  }
  return look;
}

export function normalizeMotion(value: unknown): MotionLevel {
  return value === 'light' || value === 'off' ? value : 'full';
}

function readPalette(stored: Record<string, unknown>, preset: LookPalette): LookPalette {
  const { gradient, font } = stored;
  return {
    primary: readColor(stored.primary) ?? preset.primary,
    secondary: readColor(stored.secondary) ?? preset.secondary,
    background: readColor(stored.background) ?? preset.background,
    gradient: typeof gradient === 'boolean' ? gradient : preset.gradient,
    angle: clamp(stored.angle, 360) ?? preset.angle,
    glow: clamp(stored.glow, 60) ?? preset.glow,
    font: LOOK_FONTS.find(({ id }) => id === font)?.id ?? preset.font,
  };
}

function readColor(value: unknown): string | undefined {
  if (typeof value !== 'string' || !/^#[0-9a-f]{6}$/i.test(value)) return undefined;
  return value.toLowerCase();
}

function clamp(value: unknown, max: number): number | undefined {
  if (typeof value !== 'number' || !Number.isFinite(value)) return undefined;
  return Math.min(max, Math.max(0, value));
}

function stackOf(face: string): string {
  return `"Brindoval ${face}", Arial, sans-serif`;
}
