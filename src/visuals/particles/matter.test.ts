/*
 * Follows the cloud from its fixed random numbers through the figures and the flow between them to
 * the painted pixels and the layout. The createMatter tests steer it through session storage,
 * where it keeps the number of its figure, and watch the names it reports. Storage is emptied
 * after each test, so no figure carries over into the next.
 */
import { afterEach, describe, expect, it } from 'vitest';
import { createMatter } from './matter';
import { morphLayout, pickRandomShape } from './morph';
import { createPointPainter } from './paint-points';
import { hashUnit } from './points';
import { fillParticleShape, PARTICLE_SHAPES } from './shapes';

/**
 * Must equal the key in matter.ts, which does not export it.
 */
const KEY = 'orvanta-login-form';

afterEach(() => sessionStorage.clear());

function makeFigure(name: string, count: number) {
  // NaN marks what was never written: it fails the size check below, so a figure that skips a
  // point is found.
  const buffer = new Float32Array(3 * count).fill(Number.NaN);
  fillParticleShape(buffer, count, name);
  return buffer;
}

describe('the figures', () => {
  it('come out of fixed random numbers', () => {
    expect(hashUnit(0, 0)).toBeCloseTo(0.50812446, 8);
    expect(hashUnit(0, 1)).toBeCloseTo(0.66385117, 8);
  });

  it.each(PARTICLE_SHAPES)('%s places every point near the middle, for any count', (name) => {
    // With 1 or 7 points some parts of a figure round down to none, and 1601 leaves a remainder
    // when halved.
    for (const count of [1, 7, 1601]) {
      const figure = makeFigure(name, count);
      expect(figure.every((value) => Math.abs(value) < 6)).toBe(true);
      expect(makeFigure(name, count)).toEqual(figure);
    }
  });

  it('leaves the buffer alone for a name it does not know', () => {
    // Every plain object has a "toString", so this name would be found if the figures were looked
    // up as properties.
    expect(makeFigure('toString', 2)).toEqual(new Float32Array(6).fill(Number.NaN));
  });
});

describe('createMatter', () => {
  function makeMatter() {
    const shown: string[] = [];
    const matter = createMatter(100, (name) => shown.push(name));
    const pass = (seconds: number) => {
      // Twenty steps of 0.05 s make a second, so 5.2 seconds are 104 steps.
      for (let step = 0; step < seconds * 20; step++) matter.advance(0.05);
    };
    return { shown, pass };
  }

  it('holds a figure, flows into the next and starts over after the last', () => {
    // 24 is the last place in the list, the chip.
    sessionStorage.setItem(KEY, '24');
    const { shown, pass } = makeMatter();
    // The hold lasts 5.4 s, so nothing has changed after 5.2. At 5.6 the flow has begun and the
    // next figure is already stored, but its name is told only when the flow ends, 1.15 s after it
    // began.
    pass(5.2);
    expect(sessionStorage.getItem(KEY)).toBe('24');
    pass(0.4);
    expect(sessionStorage.getItem(KEY)).toBe('0');
    expect(shown).toEqual(['chip']);
    pass(1.2);
    expect(shown).toEqual(['chip', 'sphere']);
    expect(makeMatter().shown).toEqual(['sphere']);
  });

  // 25 is one past the last place; the others are not made of digits alone.
  it.each(['25', 'helix', '', '-1'])('picks a figure itself when %j is remembered', (stored) => {
    sessionStorage.setItem(KEY, stored);
    const { shown } = makeMatter();
    expect(PARTICLE_SHAPES[Number(sessionStorage.getItem(KEY))]).toBe(shown[0]);
    expect(pickRandomShape(() => 1)).toBe(24);
  });
});

describe('createPointPainter', () => {
  it('paints a point as a square with soft edges, and takes it away when it comes too near', () => {
    const canvas = new OffscreenCanvas(20, 20);
    const context = canvas.getContext('2d') as unknown as CanvasRenderingContext2D;
    const draw = createPointPainter(1);
    const layout = { cx: 10, cy: 10, span: 1, dot: 3 };
    const opacity = (x: number, y: number) => context.getImageData(x, y, 1, 1).data[3];

    // The depth is 2.7 - 3 = -0.3, nearer than the limit of 0.35, so nothing is painted.
    draw(context, new Float32Array([0, 0, -3]), 0, 0, layout);
    expect(opacity(10, 10)).toBe(0);
    draw(context, new Float32Array([0, 0, 0]), 0, 0, layout);
    // The square reaches from 8.5 to 11.5.
    expect([8, 9, 10, 11, 12].map((x) => opacity(x, 10))).toEqual([114, 229, 229, 114, 0]);
    // A corner pixel is covered by a quarter: 0.25 * 0.9 * 255 is 57.4, cut to 57. Half covered
    // gives 114 and fully covered 229.
    expect(opacity(8, 8)).toBe(57);
    draw(context, new Float32Array([0, 0, -3]), 0, 0, layout);
    expect(opacity(10, 10)).toBe(0);
  });
});

// In the second row the form takes max(118, 96) + 360 = 478 pixels, which leaves 702, so the
// centre is at 478 + 351 = 829 and the span is 0.62 * 702 = 435.24.
it.each([
  [1180, 760, true, { cx: 590, cy: 334.4, span: 349.6, dot: 1.45 }],
  [1180, 760, false, { cx: 829, cy: 380, span: 435.24, dot: 1.45 }],
  [390, 844, false, { cx: 195, cy: 185.68, span: 117, dot: 1.2 }],
])('places the cloud in %i x %i, centred %s', (width, height, centred, expected) => {
  const layout = morphLayout(width, height, centred);
  for (const [key, value] of Object.entries(expected)) {
    expect(layout[key as keyof typeof layout]).toBeCloseTo(value, 6);
  }
});
