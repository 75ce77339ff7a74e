/*
 * Places the points of a call's figure: fillCallScene asks the scene's function in SHAPES for a
 * position per index and writes it into the buffer. Positions are worked out from the index,
 * mostly through hashUnit, whose results are read as shares from 0 to 1 and whose second argument
 * tells the uses apart. partOf, isLoose and linkSag are exported, so that other code can go by the
 * same rules as the shapes.
 */
import { hashUnit, type PointBuffer, TURN, writePoint } from '../../../visuals/particles/points';
import { fibonacciPoint, type Vector } from '../../../visuals/sphere';
import type { CallScene } from './scenes';

/** The two bodies of "saturn" stand this far left and right of the middle. */
export const SATELLITE_X = 0.68;

type Part = 'me' | 'peer' | 'link' | 'star';

const SHAPES: Readonly<Record<CallScene, (index: number, count: number) => Vector>> = {
  tether(index, count) {
    // Shares below 0.1 make the left knot, those below 0.2 the right one, and the rest the rope.
    const end = hashUnit(index, 4);
    if (end < 0.2) {
      const [x, y, z] = fibonacciPoint(index, count);
      return [(end < 0.1 ? -1.15 : 1.15) + 0.16 * x, 0.16 * y, 0.16 * z];
    }
    // The rope runs from -1.15 to 1.15, the centres of the knots; its sag is 0 there and 0.16 in
    // the middle.
    const along = hashUnit(index, 1);
    const angle = TURN * hashUnit(index, 2);
    const thickness = 0.025 + 0.05 * hashUnit(index, 3);
    return [
      2.3 * (along - 0.5),
      -0.16 * Math.sin(Math.PI * along) + thickness * Math.cos(angle),
      thickness * Math.sin(angle),
    ];
  },

  winding(index, count) {
    const along = index / count;
    // Six turns over the whole height, while the radius swells three times between 0.43 and 0.67.
    const angle = 6 * TURN * along;
    const radius = 0.55 + 0.12 * Math.sin(angle / 2);
    const height = 1.6 * (along - 0.5) + 0.05 * Math.cos(2 * angle);
    return [radius * Math.cos(angle), height, radius * Math.sin(angle)];
  },

  saturn(index, count) {
    const part = partOf(index);
    if (part === 'star') {
      const [x, y, z] = fibonacciPoint(index, count);
      return [1.35 * x, 0.75 * y, 0.5 * z - 0.6];
    }
    if (part === 'link') {
      const x = SATELLITE_X * (2 * hashUnit(index, 6) - 1);
      return [x, linkSag(x) + 0.05 * (hashUnit(index, 7) - 0.5), 0.08 * (hashUnit(index, 8) - 0.5)];
    }
    const angle = TURN * hashUnit(index, 3);
    const radius = 0.14 + 0.08 * hashUnit(index, 4);
    return [
      (part === 'me' ? -SATELLITE_X : SATELLITE_X) + radius * Math.cos(angle),
      0.45 * radius * Math.sin(angle) + 0.02 * (hashUnit(index, 5) - 0.5),
      0.6 * radius * Math.sin(angle),
    ];
  },

  nebula(index) {
    // The second and third share each serve two axes, so a change to one of them moves both.
    const [first, second, third] = [hashUnit(index, 1), hashUnit(index, 2), hashUnit(index, 3)];
    return [
      0.5 * spread(first) * Math.cos(TURN * second),
      0.28 * spread(second) * Math.sin(TURN * third),
      1.1 * (third - 0.5),
    ];
  },

  ripple(index) {
    const angle = TURN * hashUnit(index, 1);
    // The exponent pushes points outwards, where a plain share would crowd the middle: 0.5 gives a
    // radius of 0.79 instead of 0.6.
    const radius = 1.2 * hashUnit(index, 2) ** 0.6;
    return [radius * Math.cos(angle), 0.08 * Math.sin(7 * radius), radius * Math.sin(angle)];
  },

  erosion(index, count) {
    const [x, y, z] = fibonacciPoint(index, count);
    const radius = isLoose(index) ? 1.3 + 0.9 * hashUnit(index, 2) : 0.62;
    return [radius * x, radius * y, radius * z];
  },

  dust(index) {
    const radius = 1.5 * hashUnit(index, 1) ** 0.55;
    const angle = TURN * hashUnit(index, 2);
    return [radius * Math.cos(angle), 0.7 * (hashUnit(index, 3) - 0.5), radius * Math.sin(angle)];
  },
};

export function fillCallScene(buffer: PointBuffer, scene: CallScene, count: number): void {
  for (let index = 0; index < count; index++) {
    writePoint(buffer, index, ...SHAPES[scene](index, count));
  }
}

/** What a point of "saturn" belongs to. */
export function partOf(index: number): Part {
  // With even shares, 17% of the points go to each body, 38% to the link and 28% to the stars.
  const share = hashUnit(index, 9);
  if (share < 0.17) return 'me';
  if (share < 0.34) return 'peer';
  return share < 0.72 ? 'link' : 'star';
}

/** Some points of "nebula" and "erosion" don't hold together with the others. */
export function isLoose(index: number): boolean {
  return hashUnit(index, 7) > 0.72;
}

/** How deep the link hangs there. */
export function linkSag(x: number): number {
  // A parabola that is 0 at both bodies: x = 0.34 gives -0.12, the middle -0.16.
  return -0.16 * (1 - (x / SATELLITE_X) ** 2);
}

/** Spreads an even chance like a bell: most near the middle, a few far out. */
function spread(chance: number): number {
  // The floor keeps the logarithm finite for a chance of 0 and caps the result at about 5.26; a
  // chance of 1 gives 0.
  return Math.sqrt(-2 * Math.log(Math.max(1e-6, chance)));
}
