/*
 * Turns the look and the motion level from the settings into one plain record, with each colour
 * both as text and as numbers. buildLookSnapshot works the record out from its arguments, and
 * currentLookSnapshot keeps the last one in `latest` until the store holds another look object or
 * motion level. Listeners and components are handed that kept record, so they share one object and
 * can compare it by identity. A look therefore has to be replaced in the store, not edited in
 * place, for a change to be noticed.
 */
import { useSyncExternalStore } from 'react';
import {
  type LookFontId,
  type LookPresetId,
  type LookState,
  lookCssVars,
  lookFont,
  type MotionLevel,
  presetPalette,
  uiTypeface,
} from '../platform/look';
import { useSettings } from '../platform/settings';

export interface LookColor {
  /** The colour as the style sheet has it. */
  css: string;
  /**
   * Whole numbers; an alpha value in the text is dropped.
   */
  rgb: [red: number, green: number, blue: number];
}

/** The current look for drawing surfaces, which cannot read style variables. */
export interface LookSnapshot {
  preset: LookPresetId;
  scheme: 'light' | 'dark';
  palette: {
    black: LookColor;
    ink: LookColor;
    paper: LookColor;
    gold: LookColor;
    goldLight: LookColor;
    ok: LookColor;
    warn: LookColor;
    drop: LookColor;
    /**
     * `from` and `to` are the same objects as goldLight and gold above.
     */
    gradient: { enabled: boolean; angle: number; from: LookColor; to: LookColor; css: string };
    /** From 0 to 0.6. */
    glow: number;
  };
  font: { id: LookFontId; display: string; ui: string; decorative: boolean };
  motion: MotionLevel;
  /** How much moves: everything at 1, half at 0.5, nothing at 0. */
  motionScale: number;
}

let latest: { look: LookState; motion: MotionLevel; snapshot: LookSnapshot } | null = null;

/** The same record until the look or the motion level changes. */
export function currentLookSnapshot(): LookSnapshot {
  const { look, motion } = useSettings.getState();
  // Before the first call `latest?.look` is undefined and so differs from the look, which means
  // `latest.motion` is read only once there is a record.
  if (latest?.look !== look || latest.motion !== motion) {
    latest = { look, motion, snapshot: buildLookSnapshot(look, motion) };
  }
  return latest.snapshot;
}

export function onLookChange(listener: (snapshot: LookSnapshot) => void): () => void {
  return useSettings.subscribe((now, before) => {
    // The store tells of changes to other settings too, such as the volume, and these stop here.
    if (now.look !== before.look || now.motion !== before.motion) listener(currentLookSnapshot());
  });
}

export function useLookSnapshot(): LookSnapshot {
  // React compares what currentLookSnapshot returns by identity. If it built a new record on each
  // call, React would see a change every time and render without end.
  return useSyncExternalStore(onLookChange, currentLookSnapshot);
}

export function buildLookSnapshot(look: LookState, motion: MotionLevel): LookSnapshot {
  const palette = look.palettes[look.selected] ?? presetPalette(look.selected);
  // The colours come from these variables, not straight from the palette, so what lookCssVars
  // adjusts reaches the canvas too: on a white background the test gets a dark paper colour.
  const variables = lookCssVars(palette);
  const font = lookFont(palette.font);
  const gold = lookColor(variables['--gold']);
  const goldLight = lookColor(variables['--gold-light']);
  return {
    preset: look.selected,
    scheme: variables['color-scheme'] === 'light' ? 'light' : 'dark',
    palette: {
      black: lookColor(variables['--black']),
      ink: lookColor(variables['--ink']),
      paper: lookColor(variables['--paper']),
      gold,
      goldLight,
      ok: lookColor(variables['--ok']),
      warn: lookColor(variables['--warn']),
      drop: lookColor(variables['--drop']),
      gradient: {
        enabled: palette.gradient,
        angle: palette.angle,
        from: goldLight,
        to: gold,
        css: variables['--look-gradient'],
      },
      glow: Number(variables['--look-glow']) || 0,
    },
    font: {
      id: font.id,
      display: font.stack,
      ui: uiTypeface(font.id),
      decorative: font.decorative,
    },
    motion,
    motionScale: motionFactor(motion),
  };
}

function motionFactor(motion: string): number {
  // Anything but "full" and "light" stands still, so an unknown level gives 0.
  if (motion === 'full') return 1;
  return motion === 'light' ? 0.5 : 0;
}

/** Reads "#rgb", "#rrggbb", both also with alpha, and "rgb(…)"; anything else counts as black. */
export function lookColor(css: string): LookColor {
  return { css, rgb: readRgb(css.trim()) };
}

function readRgb(text: string): LookColor['rgb'] {
  // The fourth digit, the alpha, may be there but has no group, so it never reaches the result.
  const short = /^#([\da-f])([\da-f])([\da-f])[\da-f]?$/i.exec(text);
  if (short) return toRgb(short.slice(1).map((digit) => Number.parseInt(digit + digit, 16)));
  const long = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})(?:[\da-f]{2})?$/i.exec(text);
  if (long) return toRgb(long.slice(1).map((pair) => Number.parseInt(pair, 16)));
  // Takes the numbers in the order they stand: "rgba(12.5, 14.4, 19, 0.5)" gives 13, 14, 19 and 1,
  // of which toRgb uses the first three.
  return toRgb((text.match(/\d+(?:\.\d+)?/g) ?? []).map((number) => Math.round(Number(number))));
}

function toRgb([red, green, blue]: number[]): LookColor['rgb'] {
  // Fewer than three numbers, as from a colour name, make black.
  if (red === undefined || green === undefined || blue === undefined) return [0, 0, 0];
  return [red, green, blue];
}
