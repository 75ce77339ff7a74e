/*
 * Fills a buffer with the points of a figure chosen by name. fillParticleShape looks the name up
 * in two tables: a composed figure gets the whole buffer and fills it itself, while a point figure
 * is asked for one point at a time and sees only that point's Seed. Scatter comes from hashed
 * point numbers, so the same name and count give the same figure again. A new figure needs an
 * entry in one of the tables and a place in PARTICLE_SHAPES to take its turn.
 */
import { fibonacciPoint, type Vector } from '../sphere';
import { globePoints, handPoints, satellitePoints } from './composites';
import { hashUnit, type PointBuffer, TURN, writePoint } from './points';

const { abs, cos, floor, log, max, sin, sqrt } = Math;

/** Everything a figure may ask about one of its points. */
interface Seed {
  /**
   * Runs from 0 to count - 1, so `share` stays just below 1.
   */
  index: number;
  count: number;
  /** How far through the figure the point stands, from 0 to 1. */
  share: number;
  /** The point's own fixed random numbers. */
  h: (salt: number) => number;
  /** The point's place on the evenly covered unit sphere. */
  onSphere: () => Vector;
}

type PlacePoint = (seed: Seed) => Vector;
type FillFigure = (buffer: PointBuffer, count: number) => void;

const scaled = ([x, y, z]: Vector, factor: number): Vector => [x * factor, y * factor, z * factor];

/**
 * `satisfies` checks the functions but keeps the exact names, which the type of PARTICLE_SHAPES
 * needs to refuse a name without a figure.
 */
const POINT_FIGURES = {
  sphere: ({ h, onSphere }) => scaled(onSphere(), 0.92 + 0.04 * h(1)),

  saturn({ h, onSphere }) {
    // Not quite half the points make the ball, out to a radius of 0.63. The ring begins at 0.9,
    // which leaves a gap between them.
    if (h(1) < 0.46) return scaled(onSphere(), 0.58 + 0.05 * h(2));
    const angle = TURN * h(3);
    const radius = 0.9 + 0.62 * h(4);
    const depth = radius * sin(angle);
    const lift = 0.05 * (h(5) - 0.5);
    // Tilts the ring: a point at depth 1 sinks by 0.28 * sin(0.62), about 0.16, and one at depth
    // -1 rises as much.
    return [radius * cos(angle), lift * cos(0.62) - 0.28 * depth * sin(0.62), depth];
  },

  helix({ h, index, share }) {
    const angle = 2.4 * TURN * share;
    const y = 2.15 * (share - 0.5);
    // About one point in six lies on a rung, which joins the two strands at this height. The
    // others go to the strands, odd ones half a turn from the even ones.
    if (h(2) < 0.16) {
      const along = 0.7 * (2 * h(3) - 1);
      return [along * cos(angle), y, along * sin(angle)];
    }
    const strand = angle + (index % 2) * Math.PI;
    return [0.7 * cos(strand), y, 0.7 * sin(strand)];
  },

  galaxy({ h, index, count }) {
    // Of 100 points, 0 to 49 run from the middle outwards and 50 to 99 do so again, while odd and
    // even points go to opposite arms.
    const out = (index % Math.ceil(count / 2)) / (count / 2);
    const angle = 3.1 * TURN * out + (index % 2) * Math.PI;
    const radius = 0.08 + 1.45 * out;
    const spread = 0.1 * (h(1) - 0.5) * (0.3 + radius);
    return [
      radius * cos(angle) + spread * cos(angle + 1.2),
      0.08 * (h(2) - 0.5) * (1.2 - out),
      radius * sin(angle) + spread * sin(angle + 1.2),
    ];
  },

  torus({ h }) {
    const angle = TURN * h(1);
    const around = TURN * h(2);
    const radius = 0.78 + 0.28 * cos(around);
    return [radius * cos(angle), 0.28 * sin(around), radius * sin(angle)];
  },

  disk({ h }) {
    // The power pushes points outwards; with plain `h(1)` they would crowd around the inner edge.
    const radius = 0.22 + 1.25 * h(1) ** 0.55;
    const angle = TURN * h(2);
    return [radius * cos(angle), (h(3) - 0.5) * (0.02 + 0.03 * radius), 0.42 * radius * sin(angle)];
  },

  rosette({ h }) {
    const angle = TURN * h(1);
    // The absolute cosine of six times the angle peaks twelve times in a turn, so there are twelve
    // petals.
    const radius = 0.18 + 1.05 * abs(cos(6 * angle));
    return [radius * cos(angle), 0.1 * (h(2) - 0.5), 0.72 * radius * sin(angle)];
  },

  ripple({ h }) {
    const angle = TURN * h(1);
    const radius = 1.45 * h(2) ** 0.6;
    // The height depends on the radius alone, so the waves form rings: 8 * 1.45 is 11.6, a little
    // under two full waves.
    return [radius * cos(angle), 0.1 * sin(8 * radius), 0.55 * radius * sin(angle)];
  },

  nebula({ h }) {
    // Gives a bell-shaped scatter, dense in the middle. h can be 0, whose logarithm is infinite;
    // the lower limit holds the reach to about 5.3.
    const reach = (salt: number) => sqrt(-2 * log(max(0.000001, h(salt))));
    return [
      0.9 * reach(1) * cos(TURN * h(2)),
      0.48 * reach(2) * sin(TURN * h(3)),
      1.3 * (h(3) - 0.5),
    ];
  },

  voxel({ onSphere }) {
    const [x, y, z] = scaled(onSphere(), 0.95);
    // Dividing by this sum turns the sphere into an octahedron, whose points then snap to a grid
    // of 0.12: a tip at 1 goes to 8 steps, or 0.96.
    const extent = abs(x) + abs(y) + abs(z) || 1;
    const snap = (value: number) => Math.round(value / extent / 0.12) * 0.12;
    return [snap(x), snap(y), snap(z)];
  },

  winding({ share }) {
    const angle = 7 * TURN * share;
    const radius = 0.42 + 0.16 * sin(0.45 * angle);
    return [radius * cos(angle), 2.05 * (share - 0.5), radius * sin(angle)];
  },

  orbits({ h, index, onSphere }) {
    if (h(1) < 0.28) return scaled(onSphere(), 0.32);
    // Five rings with radii from 0.55 to 1.27, each tilted more than the one inside it.
    const ring = index % 5;
    const angle = TURN * h(2);
    const radius = 0.55 + 0.18 * ring;
    const tilt = 0.25 + 0.18 * ring;
    return [
      radius * cos(angle),
      0.35 * radius * sin(angle) * sin(tilt),
      0.72 * radius * sin(angle),
    ];
  },

  lissajous({ h, share }) {
    // The curve closes after one turn, so the points trace it twice, and the jitter gives it some
    // thickness.
    const angle = 2 * TURN * share;
    const jitter = 0.08 * (h(1) - 0.5);
    return [
      1.05 * sin(3 * angle) + jitter,
      0.78 * sin(2 * angle + 0.6),
      0.42 * sin(5 * angle) + jitter,
    ];
  },

  mobius({ h, share }) {
    const angle = TURN * share;
    const across = 0.42 * (h(1) - 0.5);
    // Half the angle gives the band half a twist: after a full turn `across` points the other way,
    // and the edges meet crosswise.
    const radius = 0.72 * (1 + across * cos(angle / 2));
    return [radius * cos(angle), 1.4 * across * sin(angle / 2), radius * sin(angle)];
  },

  tether({ h }) {
    const angle = TURN * h(2);
    const radius = 0.06 + 0.1 * h(1);
    const bend = 0.9 * sin(TURN * h(1));
    return [radius * cos(angle) + bend, 1.85 * (h(3) - 0.5), radius * sin(angle)];
  },

  cross({ h }) {
    const along = 2.05 * (h(2) - 0.5);
    const across = 0.16 * (h(3) - 0.5);
    const depth = 0.16 * (h(4) - 0.5);
    return h(1) < 0.5 ? [along, across, depth] : [across, along, depth];
  },

  terrain({ index, count }) {
    // Seventy points make a row: point 139 is the last of the second row, at column 0.5. With
    // fewer than 70 points the limit below keeps the divisor at 1.
    const column = (index % 70) / 69 - 0.5;
    const line = floor(index / 70) / max(1, count / 70) - 0.5;
    const height = 0.16 * sin(9 * column + 4 * line) + 0.06 * sin(17 * column - 10 * line) - 0.05;
    return [2.6 * column, height, 1.7 * line];
  },

  flame({ h, onSphere }) {
    const [x, y, z] = onSphere();
    const up = 0.5 + 0.5 * y;
    // `up` is 0 at the foot and 1 at the tip, so the width factor falls from 1.2 to 0.45.
    const width = (0.42 + 0.18 * h(1)) * (1.2 - 0.75 * up);
    return [width * x, 1.1 * (y + 0.25), width * z];
  },

  tornado({ h, share }) {
    const waist = 0.16 + 0.05 * h(1);
    const below = share / 0.42;
    const above = (share - 0.42) / 0.58;
    // Narrows from 1.3 at the bottom to the waist and widens again to 0.42 at the top. Both
    // formulas give `waist` at a share of 0.42, so there is no step. `above` is negative below
    // that, where its power would be NaN, but it isn't used there.
    const funnel =
      share < 0.42 ? 1.3 + (waist - 1.3) * below ** 2 : waist + (0.42 - waist) * above ** 0.85;
    const radius = funnel * (0.72 + 0.5 * h(2));
    const angle = 3.2 * TURN * share + 0.4 * h(3);
    return [radius * cos(angle), 2.1 * (share - 0.42), radius * sin(angle)];
  },

  // Roughly 28 of 100 points have come loose and float 1.5 to 2.5 from the middle; the rest form a
  // ball of 0.86.
  erosion: ({ h, onSphere }) => scaled(onSphere(), h(1) > 0.72 ? 1.5 + h(2) : 0.86),
} satisfies Record<string, PlacePoint>;

const COMPOSED_FIGURES = {
  orvanta: (buffer, count) => satellitePoints(buffer, 0, count, 0.6, 1.55, 0),
  earth: (buffer, count) => globePoints(buffer, 0, count, 1, 0),
  beam: fillBeam,
  // The hands share one boundary, so no point is left out: of 7 points the left hand gets 3 and
  // the right one 4.
  hands(buffer, count) {
    const half = floor(count / 2);
    handPoints(buffer, 0, half, -1);
    handPoints(buffer, half, count, 1);
  },
  chip: fillChip,
} satisfies Record<string, FillFigure>;

/** The order in which the figures follow one another. A figure is remembered by its place here. */
export const PARTICLE_SHAPES = [
  'sphere',
  'saturn',
  'helix',
  'galaxy',
  'torus',
  'disk',
  'rosette',
  'ripple',
  'nebula',
  'voxel',
  'winding',
  'orbits',
  'lissajous',
  'mobius',
  'tether',
  'cross',
  'terrain',
  'flame',
  'orvanta',
  'earth',
  'beam',
  'tornado',
  'erosion',
  'hands',
  'chip',
] as const satisfies (keyof typeof POINT_FIGURES | keyof typeof COMPOSED_FIGURES)[];

/**
 * A map finds only the names put into it, not what every object inherits, such as "toString".
 */
const placers: ReadonlyMap<string, PlacePoint> = new Map(Object.entries(POINT_FIGURES));
const fillers: ReadonlyMap<string, FillFigure> = new Map(Object.entries(COMPOSED_FIGURES));

/** Writes the first `count` points of the figure; a name it doesn't know writes nothing. */
export function fillParticleShape(buffer: PointBuffer, count: number, name: string): void {
  // No name stands in both tables, so at most one of the two writes.
  fillers.get(name)?.(buffer, count);
  const place = placers.get(name);
  if (!place) return;
  for (let index = 0; index < count; index++) {
    const [x, y, z] = place({
      index,
      count,
      share: index / count,
      h: (salt) => hashUnit(index, salt),
      // A function, because many figures never ask for this place and so need not work it out.
      onSphere: () => fibonacciPoint(index, count),
    });
    writePoint(buffer, index, x, y, z);
  }
}

/** A satellite that shines a beam down on the globe. */
function fillBeam(buffer: PointBuffer, count: number) {
  // Of 100 points 16 make the satellite, 14 the beam and 70 the globe.
  const beamFrom = floor(0.16 * count);
  const beamLength = floor(0.14 * count);
  const globeFrom = beamFrom + beamLength;
  satellitePoints(buffer, 0, beamFrom, 0.2, 0.62, 0.78);
  for (let index = beamFrom; index < globeFrom; index++) {
    // With few points the beam has none, and then this loop does not run, so it never divides by
    // zero.
    const down = (index - beamFrom) / beamLength;
    // The beam is four times as wide at its foot as at the satellite.
    const spread = 0.03 * (hashUnit(index, 1) - 0.5) * (1 + 3 * down);
    writePoint(buffer, index, spread, 0.64 - 0.62 * down, 0);
  }
  // The top of the globe is at 0.82 - 0.36 = 0.46, so the beam, which goes down to about 0.02,
  // ends inside it.
  globePoints(buffer, globeFrom, count, 0.82, -0.36);
}

const CHIP_SCALE = 1.6;
const CHIP_HALF = 0.42;

/** A square outline with two pins on each side and a grid of cells inside. */
function fillChip(buffer: PointBuffer, count: number) {
  // Of 100 points 46 make the outline, 28 the pins and 26 the cells.
  const pinsFrom = floor(0.46 * count);
  const cellsFrom = pinsFrom + floor(0.28 * count);
  for (let index = 0; index < count; index++) {
    const h = (salt: number) => hashUnit(index, salt);
    const put = (x: number, y: number, z = 0) =>
      writePoint(buffer, index, CHIP_SCALE * x, CHIP_SCALE * y, z);
    if (index >= cellsFrom) {
      // Seven columns and five lines; point 35 begins again at the first cell.
      const column = index % 7;
      const line = floor(index / 7) % 5;
      put(
        -0.27 + 0.09 * column + 0.02 * (h(5) - 0.5),
        0.18 - 0.09 * line + 0.02 * (h(6) - 0.5),
        0.02,
      );
      continue;
    }
    const isPin = index >= pinsFrom;
    // The remainder by 8 also fixes the side, the remainder by 4, so each side sees just two
    // values. Side 0 gets 0 and 4, which puts its pins at -0.36 and 0.04.
    const along = isPin ? -0.36 + 0.1 * (index % 8) : -CHIP_HALF + 2 * CHIP_HALF * h(1);
    // Pins reach from the outline at 0.42 out to 0.54.
    const out = isPin ? CHIP_HALF + 0.12 * h(1) : CHIP_HALF;
    const side = index % 4;
    if (side === 0) put(along, out);
    else if (side === 1) put(along, -out);
    else if (side === 2) put(-out, along);
    else put(out, along);
  }
}
