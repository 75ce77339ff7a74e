import { BRIGHT_WHITE, DEEP_BLACK, fillDisc, type Sky, STAR_WHITE, TURN } from './sky';

const HOLE_CORE = '20, 20, 28';
const [COS_TILT, SIN_TILT] = [Math.cos(0.35), Math.sin(0.35)];
const [COS_ROLL, SIN_ROLL] = [Math.cos(2.8), Math.sin(2.8)];
const VIEW_DISTANCE = 900;

/** A grain of the accretion disk; lengths are shares of the disk's radius. */
export interface DiskParticle {
  angle: number;
  radius: number;
  height: number;
  speed: number;
}

export function makeDiskParticles(count: number): DiskParticle[] {
  return Array.from({ length: count }, () => ({
    angle: Math.random() * TURN,
    radius: 0.22 + Math.random() ** 2 * 0.78,
    height: (Math.random() - 0.5) * 0.08,
    speed: 0.75 + Math.random() * 0.5,
  }));
}

export function drawBlackHole(sky: Sky, particles: readonly DiskParticle[], stepS: number): void {
  const { context, width, height, isStill } = sky;
  const x = 0.5 * width;
  const y = 0.58 * height;
  const diskRadius = Math.min(width, height) * 0.48;
  const holeRadius = Math.min(width, height) * 0.07;

  if (!isStill) {
    for (const particle of particles) {
      const orbit = Math.sqrt(0.22 / Math.max(particle.radius, 0.12));
      particle.angle += stepS * 0.55 * orbit * particle.speed;
    }
  }
  const dots = particles.map((particle) => projectParticle(particle, diskRadius));

  context.fillStyle = `rgb(${STAR_WHITE})`;
  for (const dot of dots) {
    if (dot.isBehind) fillDisc(context, x + dot.x, y + dot.y, dot.size, 0.75 * dot.opacity);
  }

  const shade = context.createRadialGradient(
    x - 0.2 * holeRadius,
    y - 0.25 * holeRadius,
    0.1 * holeRadius,
    x,
    y,
    holeRadius,
  );
  shade.addColorStop(0, `rgb(${HOLE_CORE})`);
  shade.addColorStop(0.7, `rgb(${DEEP_BLACK})`);
  shade.addColorStop(1, 'rgba(180, 180, 200, 0.18)');
  context.fillStyle = shade;
  fillDisc(context, x, y, holeRadius, 1);

  context.fillStyle = `rgb(${BRIGHT_WHITE})`;
  for (const dot of dots) {
    if (!dot.isBehind) fillDisc(context, x + dot.x, y + dot.y, dot.size, 0.9 * dot.opacity);
  }
  context.globalAlpha = 1;
}

function projectParticle({ angle, radius, height }: DiskParticle, diskRadius: number) {
  const flatX = radius * diskRadius * Math.cos(angle);
  const flatZ = radius * diskRadius * Math.sin(angle);
  const lift = height * diskRadius;
  const tiltedY = lift * COS_TILT + flatZ * SIN_TILT;
  const depth = -lift * SIN_TILT + flatZ * COS_TILT;
  const scale = VIEW_DISTANCE / (VIEW_DISTANCE + depth);
  return {
    x: (flatX * COS_ROLL - tiltedY * SIN_ROLL) * scale,
    y: (flatX * SIN_ROLL + tiltedY * COS_ROLL) * scale,
    size: Math.max(0.4, 1.4 * scale),
    opacity: Math.max(0.25, 0.9 - (0.4 * (depth + diskRadius)) / (2 * diskRadius)),
    isBehind: depth >= 0,
  };
}
