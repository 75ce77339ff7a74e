/** The scenes whose figures lie on the screen or on a plane. */

import {
  clamp01,
  cosineEase,
  cubicInOut,
  fract,
  type SceneFrame,
  sceneDot,
  sceneGlow,
  TAU,
} from './frame';

/**
 * The shares add up to 1, which keeps `landHeight` between 0 and 1.
 */
const NOISE_OCTAVES = [
  { share: 0.6, frequency: 1 },
  { share: 0.27, frequency: 2 },
  { share: 0.13, frequency: 4 },
];

/** A cross whose beat runs outwards. */
export function drawPulseScene(frame: SceneFrame): void {
  const { width, height, time, paper, accent } = frame;
  const scale = Math.min(0.19 * height, 0.18 * width);
  const [cx, cy] = [0.72 * width, 0.56 * height];
  // Two fronts half a cycle apart, each running from 0 to 1.25 in 4.8 seconds. At time 0 they
  // stand at 1.25 * 0.15 = 0.19 and 1.25 * 0.65 = 0.81.
  const fronts = [0, 1].map((wave) => 1.25 * fract(time / 4.8 + 0.5 * wave + 0.15));
  for (let row = -10; row <= 10; row++) {
    for (let column = -10; column <= 10; column++) {
      const [rowSteps, columnSteps] = [Math.abs(row), Math.abs(column)];
      // Leaves out the four corner blocks of the 21 by 21 grid, so that arms five dots wide
      // remain.
      if (rowSteps > 2 && columnSteps > 2) continue;
      const distance = Math.hypot(column / 10, row / 10);
      const beat = fronts.reduce((sum, front) => {
        // The strength reaches 0 just as the front reaches 1.25, so its restart at the centre
        // isn't seen as a cut at the arms' ends.
        const strength = Math.sqrt(Math.max(0, 1 - front / 1.25));
        return sum + strength * Math.exp(-((distance - front) ** 2) / 0.024);
      }, 0);
      // Dots along the arms' edges and at their ends are brighter. The sides of the centre square
      // count too, because they are also two steps from an axis.
      const isOutline = [rowSteps, columnSteps].some((steps) => steps === 2 || steps === 10);
      sceneDot(
        frame,
        cx + (scale * column) / 10,
        cy + (scale * row) / 10,
        0.8 + 1.05 * beat,
        beat > 0.45 ? paper : accent,
        (isOutline ? 0.4 : 0.18) + 0.6 * beat,
      );
    }
  }
  sceneGlow(frame, cx, cy, Math.min(12, 0.2 * scale), 0.4 + 0.15 * cosineEase(time / 4.8));
}

export function drawWavesScene(frame: SceneFrame): void {
  const { width, height, time, paper, accent } = frame;
  const reach = Math.min(0.3 * height, 0.25 * width);
  for (let line = 0; line < 7; line++) {
    for (let step = 0; step < 55; step++) {
      // Between 55 dots lie 54 gaps, so the share runs from 0 to exactly 1, and the sine in the
      // alpha fades both ends of a line.
      const share = step / 54;
      const swell = Math.sin(TAU * share + 0.8 * time + 0.35 * line) * 0.23 * reach;
      sceneDot(
        frame,
        0.68 * width + (share - 0.5) * 2 * reach,
        0.52 * height + 8 * (line - 3) + swell,
        1,
        line % 3 === 0 ? paper : accent,
        0.65 * Math.sin(Math.PI * share),
      );
    }
  }
}

/** A flight along a valley of linked dots. */
export function drawGraphScene(frame: SceneFrame): void {
  const { context, width, height, time, paper, accent } = frame;
  const reach = Math.min(0.26 * width, 0.34 * height);
  const node = (column: number, depth: number) => {
    const across = column / 10;
    // Time is added to the depth, so the land comes towards the viewer. A row is 0.2 of a noise
    // cell deep, which makes 0.28 a second a flight of 1.4 rows a second.
    const land = landHeight(across, depth / 5 + 0.28 * time);
    // Stays 0 up to 0.18 on either side of the middle, which keeps the valley floor almost level,
    // then rises to 1 at the edges.
    const slope = cubicInOut(clamp01((Math.abs(across) - 0.18) / 0.82));
    const lift = slope * (0.9 * land ** 1.6 + 0.25 * Math.abs(across)) + 0.08 * (land - 0.5);
    const nearness = 1 - depth / 23;
    return {
      x: 0.68 * width + across * reach * (0.5 + 0.5 * nearness),
      y: 0.62 * height - (depth / 22) * 0.82 * reach - 0.62 * lift * reach,
    };
  };
  const land = Array.from({ length: 20 }, (_, depth) =>
    Array.from({ length: 21 }, (_, index) => node(index - 10, depth)),
  );
  context.lineWidth = 0.65;
  land.forEach((row, depth) => {
    const alpha = 0.5 * (1 - depth / 24);
    context.strokeStyle = `rgb(${accent})`;
    context.globalAlpha = alpha;
    context.beginPath();
    row.forEach(({ x, y }, index) => {
      if (index === 0) context.moveTo(x, y);
      else context.lineTo(x, y);
    });
    row.forEach(({ x, y }, index) => {
      // The farthest row has no row behind it to link to.
      const next = land[depth + 1]?.[index];
      if (!next) return;
      context.moveTo(x, y);
      context.lineTo(next.x, next.y);
    });
    // The row's lines must be stroked before its dots: `sceneDot` begins a new path, which would
    // discard them, and sets its own alpha.
    context.stroke();
    row.forEach(({ x, y }, index) => {
      sceneDot(frame, x, y, 0.8, (index - 10) % 3 === 0 ? paper : accent, alpha + 0.08);
    });
  });
}

/** Plates that come in from both sides and make a stack. */
export function drawLedgerScene(frame: SceneFrame): void {
  const { context, width, height, time, paper, accent } = frame;
  const reach = Math.min(0.28 * height, 0.23 * width);
  // A cycle has eight phases of 1.35 seconds: seven plates come in one after another, and the
  // whole stack fades in the eighth. At time 0 the phase is 3.5, so three plates lie in place and
  // the fourth is halfway.
  const phase = (time / 1.35 + 3.5) % 8;
  const fade = phase > 7 ? 1 - cubicInOut(phase - 7) : 1;
  for (let plate = 0; plate < 7; plate++) {
    const arrived = clamp01(phase - plate);
    // The plates after this one have arrived even less, so the whole drawing can end here.
    if (arrived === 0) return;
    const away = 1 - cubicInOut(arrived);
    const side = plate % 2 === 0 ? -1 : 1;
    const x = 0.7 * width + side * away * 1.15 * reach;
    const y = 0.62 * height - 0.19 * plate * reach - 0.14 * away * reach;
    const half = reach * (1 - 0.04 * plate);
    const corners = [
      { x: x - half, y },
      { x, y: y - 0.34 * half },
      { x: x + half, y },
      { x, y: y + 0.34 * half },
    ];
    context.beginPath();
    // On an empty path the first `lineTo` only sets the starting point, as `moveTo` would.
    for (const corner of corners) context.lineTo(corner.x, corner.y);
    context.closePath();
    context.fillStyle = `rgb(${accent})`;
    context.globalAlpha = 0.045 * fade;
    context.fill();
    // The plate now coming in has the paper colour. In the fading phase the floor is 7, which
    // matches no plate.
    context.strokeStyle = `rgb(${plate === Math.floor(phase) ? paper : accent})`;
    context.globalAlpha = 0.55 * fade;
    context.lineWidth = 1;
    context.stroke();
    corners.forEach((from, index) => {
      const to = corners[(index + 1) % 4] ?? from;
      // The steps stop short of the far corner, because the next edge starts with it and a second
      // dot there would look brighter.
      for (let step = 0; step < 14; step++) {
        const share = step / 14;
        const dotX = from.x + (to.x - from.x) * share;
        const dotY = from.y + (to.y - from.y) * share;
        sceneDot(frame, dotX, dotY, 0.8, paper, fade * (0.22 + 0.2 * arrived));
      }
    });
  }
}

function landHeight(x: number, y: number): number {
  return NOISE_OCTAVES.reduce(
    (sum, { share, frequency }) => sum + share * valueNoise(1.5 * x * frequency, y * frequency),
    0,
  );
}

/** Smooth chance from 0 to 1 that is the same at the same place. */
function valueNoise(x: number, y: number): number {
  // `Math.floor` also rounds negative places down, so the shares within a cell stay from 0 to 1
  // left of the middle too.
  const [column, row] = [Math.floor(x), Math.floor(y)];
  const [right, down] = [smooth(x - column), smooth(y - row)];
  const upper = mix(corner(column, row), corner(column + 1, row), right);
  const lower = mix(corner(column, row + 1), corner(column + 1, row + 1), right);
  return mix(upper, lower, down);
}

/**
 * Gives each grid corner a fixed number from 0 up to 1. Neighbouring cells get the same number for
 * a corner they share, so the land has no seams.
 */
function corner(column: number, row: number): number {
  return fract(Math.sin(column * 127.1 + row * 311.7) * 43758.5453);
}

/**
 * The curve is level at 0 and 1, so the land shows no creases where cells meet.
 */
function smooth(share: number): number {
  return share * share * (3 - 2 * share);
}

function mix(from: number, to: number, share: number): number {
  return from + (to - from) * share;
}
