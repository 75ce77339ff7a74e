/*
 * Checks how a look is repaired, turned into CSS variables and shown on the page. The first tests
 * only call functions and compare what they return. The page tests write to the document's root
 * element and read computed styles back, so they need a real browser with the style sheet loaded.
 * That root is shared between tests, and its inline style is cleared before each one. The data
 * attributes stay until the next look overwrites them.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import {
  applyLook,
  DEFAULT_LOOK_VARIABLES,
  defaultLook,
  followLook,
  LOOK_FONTS,
  LOOK_PRESETS,
  LOOK_VARIABLE_KEYS,
  type LookPalette,
  normalizeLook,
  paletteToCssVars,
  presetPalette,
} from './look';
import { contrastRatio, type Rgb } from './look-colors';
import { useSettings } from './settings';

const root = document.documentElement;

/**
 * Changes the gold palette in place, which relies on `defaultLook` building a new object on every
 * call. With a shared one, changes would leak into later tests.
 */
const goldWith = (changes: Partial<LookPalette>) => {
  const look = defaultLook();
  Object.assign(look.palettes.gold, changes);
  return look;
};

/**
 * Reads the computed value, so it sees the style sheet's rules as well as inline ones. Custom
 * properties may keep the white space around them, hence the trim.
 */
const styleOf = (name: string) => getComputedStyle(root).getPropertyValue(name).trim();

beforeEach(() => {
  root.removeAttribute('style');
});

describe('a stored look', () => {
  it('keeps what is usable and the preset for the rest', () => {
    const stored = {
      selected: 'neon',
      palettes: {
        gold: { primary: '#ABCDEF', secondary: '#abc', angle: 400, glow: -5, font: 'kod' },
        metal: { font: 'comic', gradient: false, glow: '9' },
        neon: {},
      },
    };
    // Angle 400 is cut to 360 and glow -5 to 0. The short '#abc', the font 'comic' and the text
    // '9' aren't usable, so the preset's values stand in.
    const { gold, metal, magic } = defaultLook().palettes;
    expect(normalizeLook(stored)).toEqual({
      selected: 'gold',
      palettes: {
        gold: { ...gold, primary: '#abcdef', angle: 360, glow: 0, font: 'kod' },
        metal: { ...metal, gradient: false },
        magic,
      },
    });
    expect(normalizeLook(null)).toEqual(defaultLook());
  });
});

describe('a palette', () => {
  it('gives a whole theme, dark or light by its background', () => {
    expect(paletteToCssVars(presetPalette('metal'))).toMatchObject({
      'color-scheme': 'dark',
      '--ink': 'rgb(8, 11, 17)',
      '--ink-2': 'rgb(18, 21, 27)',
      '--paper': 'rgb(240, 238, 231)',
      '--paper-dim': 'rgb(189, 189, 185)',
      '--gold': 'rgb(189, 205, 226)',
      '--gold-ink': 'rgb(12, 14, 19)',
    });
    // On white the surface stays white, and `--ink-2` moves 4.5% towards the text: 255 - 0.045 ×
    // 243 gives 244. The accent is darkened until it can be read, and then carries light text.
    const white = { ...presetPalette('gold'), background: '#ffffff' };
    expect(paletteToCssVars(white)).toMatchObject({
      'color-scheme': 'light',
      '--paper': 'rgb(12, 14, 19)',
      '--ink': 'rgb(255, 255, 255)',
      '--ink-2': 'rgb(244, 244, 244)',
      '--gold': 'rgb(133, 109, 65)',
      '--gold-ink': 'rgb(250, 249, 246)',
    });
  });

  it('stays readable whatever colours are picked', () => {
    // Each pick also meets itself as background, where the contrast begins at 1 and the accent has
    // to be moved.
    const picks = ['#000000', '#ffffff', '#808080', '#ff0000', '#00ff88', '#1b1bff'];
    // Takes the digits out of 'rgb(12, 14, 19)', so it only works for whole channel values.
    const read = (text: string) => text.match(/\d+/g)?.map(Number) as unknown as Rgb;
    for (const background of picks) {
      for (const primary of picks) {
        const palette = { ...presetPalette('gold'), primary, secondary: primary, background };
        const vars = paletteToCssVars(palette);
        for (const name of ['--paper', '--gold', '--gold-light', '--drop'] as const) {
          expect(contrastRatio(read(vars[name]), read(vars['--black']))).toBeGreaterThan(4.49);
        }
      }
    }
  });
});

describe('the page', () => {
  it('has the stock look in its style sheet, value for value', () => {
    for (const name of LOOK_VARIABLE_KEYS) {
      // The name is compared along with the value, so that a failure tells which variable differs.
      expect([name, styleOf(name)]).toEqual([name, DEFAULT_LOOK_VARIABLES[name]]);
    }
    applyLook(root, defaultLook(), 'full');
    // The font variables are inline even now, but they aren't among these keys.
    expect(LOOK_VARIABLE_KEYS.filter((name) => root.style.getPropertyValue(name))).toEqual([]);
    applyLook(root, goldWith({ glow: 10 }), 'full');
    expect(LOOK_VARIABLE_KEYS.filter((name) => root.style.getPropertyValue(name))).toEqual([
      '--look-glow',
    ]);
    expect([styleOf('--look-glow'), root.dataset.lookScheme]).toEqual(['0.1', 'dark']);
  });

  it('follows the settings at once and leaves nothing of the look before', () => {
    const stop = followLook(root);
    const { patch } = useSettings.getState();
    patch({ look: goldWith({ background: '#ffffff', font: 'kod' }), motion: 'off' });
    expect(root.dataset).toMatchObject({ look: 'gold', lookScheme: 'light', motion: 'off' });
    expect(getComputedStyle(document.body).backgroundColor).toBe('rgb(255, 255, 255)');
    // A thousandth of a millisecond, as the browser writes it in seconds.
    expect(getComputedStyle(document.body).transitionDuration).toBe('1e-06s');
    expect(styleOf('--display-font')).toContain('Brindoval Kod');
    expect(styleOf('--ui-font')).toBe('Arial, Helvetica, sans-serif');

    patch({ look: defaultLook(), motion: 'full' });
    // The hex form proves that the style sheet speaks again: a computed theme would have left
    // `rgb(…)` inline.
    expect(styleOf('--black')).toBe('#080909');
    expect(getComputedStyle(document.body).transitionDuration).toBe('0s');
    stop();
  });

  it('has every font of the look', async () => {
    for (const { stack } of LOOK_FONTS.slice(0, -1)) {
      const face = stack.split(',')[0];
      // Loading gives an empty list when no font face matches the family. The sample mixes
      // Cyrillic letters and digits, since a face may cover only some characters.
      expect(await document.fonts.load(`20px ${face}`, 'Орванта 128')).not.toHaveLength(0);
    }
    expect(LOOK_PRESETS.map(({ palette }) => palette.font)).toEqual(['mikro', 'mikro', 'mikro']);
  });
});
