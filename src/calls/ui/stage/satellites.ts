/*
 * Draws the two speakers of a call on a canvas, with arcs that run from whoever is heard towards
 * the other. drawSatellites turns positions and voices into an angle and a glow for each, and
 * moves the origin to the body; drawWaves and drawSatellite draw around that origin and leave it
 * to drawSatellites to restore the canvas state.
 */
import { TURN } from '../../../visuals/particles/points';
import type { FigureColors, Voices } from './figure';

const WAVES = 3;
const WAVE_ANGLE = 1.1;

interface Body {
  x: number;
  y: number;
  size: number;
}

/** The two who talk: each a satellite that turns to the other one, and glows while it speaks. */
export function drawSatellites(
  context: CanvasRenderingContext2D,
  [me, peer]: readonly Body[],
  { timeS, voices }: { timeS: number; voices: Voices },
  colors: FigureColors,
): void {
  if (!me || !peer) return;
  const towardsPeer = Math.atan2(peer.y - me.y, peer.x - me.x);
  // A voice of 0.5 gives a glow of 0.75; from about 0.67 on the glow stays at 1.
  const pair = [
    { body: me, side: 1, angle: towardsPeer, glow: Math.min(1, 1.5 * voices.me) },
    { body: peer, side: -1, angle: towardsPeer + TURN / 2, glow: Math.min(1, 1.5 * voices.peer) },
  ];
  for (const { body, side, angle, glow } of pair) {
    context.save();
    context.translate(body.x, body.y);
    // The waves come before the scaling: their angle is measured on the unmirrored canvas, and the
    // peer's side of -1 would turn them away from the other one.
    if (glow > 0.06) drawWaves(context, { size: body.size, angle, glow, timeS }, colors);
    // Drawn once for both: the figure faces right.
    context.scale(side * body.size, body.size);
    drawSatellite(context, glow, body.size, colors);
    context.restore();
  }
}

function drawWaves(
  context: CanvasRenderingContext2D,
  { size, angle, glow, timeS }: { size: number; angle: number; glow: number; timeS: number },
  colors: FigureColors,
): void {
  context.strokeStyle = colors.goldLight;
  context.lineWidth = 1.6;
  for (let wave = 0; wave < WAVES; wave++) {
    // The waves are a third of a cycle apart. Each starts anew at the body about every 0.71
    // seconds, when it has faded out at its widest.
    const age = (1.4 * timeS + wave / WAVES) % 1;
    context.globalAlpha = (1 - age) * glow * 0.9;
    context.beginPath();
    const half = WAVE_ANGLE / 2;
    context.arc(0, 0, size * (0.9 + 2.8 * age), angle - half, angle + half);
    context.stroke();
  }
}

/** In units of its own size, its antenna on the right. */
function drawSatellite(
  context: CanvasRenderingContext2D,
  glow: number,
  size: number,
  colors: FigureColors,
): void {
  const line = glow > 0.15 ? colors.goldLight : colors.gold;
  // The canvas is scaled by size, so the line comes out one unit wide whatever the size.
  context.lineWidth = 1 / size;
  context.strokeStyle = line;
  context.shadowColor = line;
  context.shadowBlur = 6 + 22 * glow;

  context.globalAlpha = 0.25 + 0.65 * glow;
  context.fillStyle = colors.goldLight;
  context.fillRect(-0.38, -0.38, 0.76, 0.76);
  context.globalAlpha = 1;
  context.strokeRect(-0.38, -0.38, 0.76, 0.76);

  context.fillStyle = colors.dark;
  for (const left of [-1.25, 0.45]) {
    context.fillRect(left, -0.28, 0.8, 0.56);
    context.strokeRect(left, -0.28, 0.8, 0.56);
  }
  context.beginPath();
  for (const rib of [-0.85, 0.85]) {
    context.moveTo(rib, -0.28);
    context.lineTo(rib, 0.28);
  }
  context.moveTo(0, -0.38);
  context.lineTo(0.2, -0.75);
  // Starts at the arc's first point, or arc() would draw a line to it from the antenna's tip.
  context.moveTo(0.28 + 0.2 * Math.cos(0.9), -0.82 + 0.2 * Math.sin(0.9));
  context.arc(0.28, -0.82, 0.2, 0.9, 0.9 + TURN / 2);
  context.stroke();
}
