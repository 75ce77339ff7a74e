/*
 * Turns the look in the settings into CSS variables and data attributes on an element, and keeps
 * them up to date. A change of settings leads to `applyLook`, which picks the selected palette,
 * gets its variables and writes them inline. The stock colours take their variables from a fixed
 * table, while other colours have a whole theme computed from three values. The keys of that table
 * also decide what is cleared and written, so a new variable belongs in the table, in
 * `paletteToCssVars` and in the style sheet alike.
 */
import {
  contrastRatio,
  ensureContrast,
  hexToRgb,
  isReadable,
  mixRgb,
  type Rgb,
  relativeLuminance,
  rgbCss,
  rgbList,
} from './look-colors';
import {
  type LookPalette,
  type LookState,
  lookFont,
  type MotionLevel,
  presetPalette,
  uiTypeface,
} from './look-palettes';
import { useSettings } from './settings';
import './look.css';

export * from './look-palettes';

/**
 * INK and PAPER are the usual text colours, for light and dark grounds. Pure black and white step
 * in where these don't stand out enough.
 */
const INK: Rgb = [12, 14, 19];
const PAPER: Rgb = [240, 238, 231];
const BLACK: Rgb = [0, 0, 0];
const WHITE: Rgb = [255, 255, 255];
const OK: Rgb = [53, 208, 127];
const WARN: Rgb = [232, 145, 58];
const DROP: Rgb = [224, 87, 74];
const TEXT_ON_DARK_ACCENT: Rgb = [250, 249, 246];

/** The stock look. The style sheet's root rule carries the same values. */
export const DEFAULT_LOOK_VARIABLES = {
  'color-scheme': 'dark',
  '--black': '#080909',
  '--black-rgb': '8, 9, 9',
  '--ink': '#0e0f0f',
  '--ink-2': '#131414',
  '--paper': '#f0eee7',
  '--paper-rgb': '240, 238, 231',
  '--paper-dim': '#c8c6bf',
  '--paper-mute': '#8d8c86',
  '--gold': '#d6ad60',
  '--accent-rgb': '214, 173, 96',
  '--gold-light': '#f4d99c',
  '--gold-light-rgb': '244, 217, 156',
  '--gold-ink': '#1a1408',
  '--silver': '#c6c4bf',
  '--look-gradient': 'linear-gradient(135deg, #f4d99c, #d6ad60)',
  '--look-glow': '0.35',
  '--ok': '#35d07f',
  '--ok-rgb': '53, 208, 127',
  '--warn': '#e8913a',
  '--warn-rgb': '232, 145, 58',
  '--drop': '#e0574a',
  '--drop-rgb': '224, 87, 74',
};

/**
 * Makes the compiler demand every variable of a computed theme.
 */
export type LookVariables = typeof DEFAULT_LOOK_VARIABLES;

export const LOOK_VARIABLE_KEYS = Object.keys(DEFAULT_LOOK_VARIABLES) as (keyof LookVariables)[];

/** Themes the page by the settings, now and after every change. */
export function followLook(root: HTMLElement): () => void {
  const { look, motion } = useSettings.getState();
  applyLook(root, look, motion);
  return useSettings.subscribe((now, before) => {
    // Compares by identity: other settings cause no work, but a look that is changed in place goes
    // unnoticed. Whoever changes it has to put a new object into the settings.
    if (now.look === before.look && now.motion === before.motion) return;
    applyLook(root, now.look, now.motion);
  });
}

/** Writes a look onto an element; what the style sheet says already is left to it. */
export function applyLook(root: HTMLElement, look: LookState, motion: MotionLevel): void {
  const palette = look.palettes[look.selected] ?? presetPalette(look.selected);
  const variables = lookCssVars(palette);
  const isStock = isStockPalette(palette);
  for (const name of LOOK_VARIABLE_KEYS) {
    // Removed first, because the `continue` below would otherwise leave the value of the look
    // before.
    root.style.removeProperty(name);
    // Only stock colours may lean on the style sheet. Any other theme is written whole, even where
    // a value happens to be equal.
    if (isStock && variables[name] === DEFAULT_LOOK_VARIABLES[name]) continue;
    root.style.setProperty(name, variables[name]);
  }
  // The fonts aren't in the table of variables, so they are written for the stock look too.
  root.style.setProperty('--display-font', lookFont(palette.font).stack);
  root.style.setProperty('--ui-font', uiTypeface(palette.font));
  root.dataset.look = look.selected;
  root.dataset.lookScheme = variables['color-scheme'];
  root.dataset.motion = motion;
}

export function lookCssVars(palette: LookPalette): LookVariables {
  return isStockPalette(palette) ? stockLookVariables(palette) : paletteToCssVars(palette);
}

/** Whether the colours are the ones that the style sheet carries. */
function isStockPalette({ primary, secondary, background }: LookPalette): boolean {
  const gold = presetPalette('gold');
  // Gradient, angle, glow and font don't count, so gold with another glow is still stock. The
  // colours are compared as text, which needs the same spelling: '#D6AD60' and '#d6ad60' would
  // differ.
  return primary === gold.primary && secondary === gold.secondary && background === gold.background;
}

/**
 * Keeps the table's own tones, which the computation wouldn't hit: `--paper-dim` has 200 in red,
 * while mixing 22% of the ground 8 into 240 gives 189. Only the gradient and the glow follow the
 * palette, so a glow of 35 becomes '0.35'.
 */
function stockLookVariables({ gradient, angle, glow }: LookPalette): LookVariables {
  const { '--gold-light': from, '--gold': to } = DEFAULT_LOOK_VARIABLES;
  return {
    ...DEFAULT_LOOK_VARIABLES,
    '--look-gradient': gradient ? linearGradient(angle, from, to) : to,
    '--look-glow': `${glow / 100}`,
  };
}

/** A whole theme from three colours. Text and accents stay readable whatever was picked. */
export function paletteToCssVars(palette: LookPalette): LookVariables {
  const ground = hexToRgb(palette.background);
  // The text colour that stands out more decides the scheme, and a tie makes it light.
  const isLight = contrastRatio(INK, ground) >= contrastRatio(PAPER, ground);
  const text = readableText(ground, isLight);
  // The surface moves away from the text: towards white on a light ground, towards black on a dark
  // one.
  const surface = isLight ? mixRgb(ground, WHITE, 0.65) : mixRgb(ground, BLACK, 0.15);
  // Holds a colour against both the ground and the surface, since it may stand on either.
  const readable = (color: Rgb) => ensureContrast(color, [ground, surface], text);

  const accent = readable(hexToRgb(palette.primary));
  const accentLight = readable(hexToRgb(palette.secondary));
  // Mixing 40% of the ground into the text costs contrast, so the result has to be made readable
  // again.
  const muted = rgbCss(readable(mixRgb(text, ground, 0.4)));
  // Judged by the accent after its correction. The accent 133, 109, 65 has a luminance of about
  // 0.16 and gets light text, while 189, 205, 226 lies well above 0.3 and gets INK.
  const textOnAccent = relativeLuminance(accent) > 0.3 ? INK : TEXT_ON_DARK_ACCENT;
  const [ok, warn, drop] = [readable(OK), readable(WARN), readable(DROP)];
  return {
    'color-scheme': isLight ? 'light' : 'dark',
    '--black': rgbCss(ground),
    '--black-rgb': rgbList(ground),
    '--ink': rgbCss(surface),
    '--ink-2': rgbCss(mixRgb(surface, text, 0.045)),
    '--paper': rgbCss(text),
    '--paper-rgb': rgbList(text),
    '--paper-dim': rgbCss(readable(mixRgb(text, ground, 0.22))),
    '--paper-mute': muted,
    '--gold': rgbCss(accent),
    '--accent-rgb': rgbList(accent),
    '--gold-light': rgbCss(accentLight),
    '--gold-light-rgb': rgbList(accentLight),
    '--gold-ink': rgbCss(textOnAccent),
    '--silver': muted,
    '--look-gradient': palette.gradient
      ? linearGradient(palette.angle, rgbCss(accentLight), rgbCss(accent))
      : rgbCss(accent),
    '--look-glow': `${palette.glow / 100}`,
    '--ok': rgbCss(ok),
    '--ok-rgb': rgbList(ok),
    '--warn': rgbCss(warn),
    '--warn-rgb': rgbList(warn),
    '--drop': rgbCss(drop),
    '--drop-rgb': rgbList(drop),
  };
}

function readableText(ground: Rgb, isLight: boolean): Rgb {
  const text = isLight ? INK : PAPER;
  // The ground alone is enough here: the surface lies further from the text, so the contrast there
  // is no lower.
  if (isReadable(text, [ground])) return text;
  return isLight ? BLACK : WHITE;
}

function linearGradient(angle: number, from: string, to: string): string {
  return `linear-gradient(${angle}deg, ${from}, ${to})`;
}
