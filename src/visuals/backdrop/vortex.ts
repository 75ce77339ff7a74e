import type { Vector } from '../sphere';
import { drawDotSphere } from './dot-sphere';
import { DEEP_BLACK, fillDisc, GOLD, MIST, type Sky, STAR_WHITE, TURN } from './sky';

const SQUASH = 0.92;
const TWIST = 5.4;

/** Arms that wind out of an eye of the given radius, with comets running along them. */
export function drawVortex(sky: Sky, rotation: number, eyeRadius: number): void {
  const { context, width, height, isPhone } = sky;
  const centreX = 0.5 * width;
  const centreY = 0.38 * height;
  const reach = Math.hypot(width, height) * 0.78;
  const spin = 0.95 * rotation;
  const x = (radius: number, angle: number) => centreX + radius * Math.cos(angle);
  const y = (radius: number, angle: number) => centreY + SQUASH * radius * Math.sin(angle);

  const arms = isPhone ? 4 : 8;
  const steps = isPhone ? 36 : 240;
  const dotEvery = isPhone ? 4 : 2;
  context.lineWidth = isPhone ? 1 : 1.2;
  for (let arm = 0; arm < arms; arm++) {
    const start = spin + (arm * TURN) / arms;
    context.strokeStyle = `rgba(${MIST}, 0.3)`;
    context.beginPath();
    for (let step = 0; step <= steps; step++) {
      const out = step / steps;
      const radius = eyeRadius + out * out * reach;
      context.lineTo(x(radius, start + TWIST * out), y(radius, start + TWIST * out));
    }
    context.stroke();

    context.fillStyle = `rgb(${STAR_WHITE})`;
    for (let step = 0; step < steps; step += dotEvery) {
      const out = step / steps;
      const radius = eyeRadius + out * out * reach;
      const angle = start + TWIST * out;
      const twinkle = 0.4 + 0.6 * (0.5 + 0.5 * Math.sin(4 * rotation + step));
      const size = isPhone ? 1.1 : 1.4 + 1.2 * (1 - out);
      fillDisc(context, x(radius, angle), y(radius, angle), size, twinkle * (1 - 0.28 * out));
    }
    context.globalAlpha = 1;
  }

  context.lineWidth = isPhone ? 1.8 : 2.6;
  const comets = isPhone ? 3 : 8;
  for (let comet = 0; comet < comets; comet++) {
    const way = 0.42 * rotation + 0.125 * comet;
    const out = way - Math.floor(way);
    const radius = eyeRadius + out * out * reach;
    if (radius < eyeRadius + 8) continue;
    const angle = spin + TWIST * out + 0.8 * comet;
    const tailRadius = Math.max(eyeRadius, radius - 22);
    const head = [x(radius, angle), y(radius, angle)] as const;
    const tail = [x(tailRadius, angle - 0.2), y(tailRadius, angle - 0.2)] as const;
    const glow = context.createLinearGradient(...head, ...tail);
    glow.addColorStop(0, `rgba(${GOLD}, 0.95)`);
    glow.addColorStop(1, `rgba(${GOLD}, 0)`);
    context.strokeStyle = glow;
    context.beginPath();
    context.moveTo(...head);
    context.lineTo(...tail);
    context.stroke();
  }
}

/** The planet in the vortex's eye, on a dark disc that keeps the arms from showing through. */
export function drawPlanet(sky: Sky, points: readonly Vector[], rotation: number, radius: number) {
  const { context, width, height } = sky;
  const place = { x: 0.5 * width, y: 0.38 * height, radius };
  const rim = 1.08 * radius;
  const shade = context.createRadialGradient(
    place.x,
    place.y,
    0.72 * radius,
    place.x,
    place.y,
    rim,
  );
  shade.addColorStop(0, `rgb(${DEEP_BLACK})`);
  shade.addColorStop(0.78, `rgb(${DEEP_BLACK})`);
  shade.addColorStop(1, `rgba(${DEEP_BLACK}, 0)`);
  context.fillStyle = shade;
  fillDisc(context, place.x, place.y, rim, 1);
  drawDotSphere(sky, points, rotation, place);
}
