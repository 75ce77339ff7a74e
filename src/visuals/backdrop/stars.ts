import { BRIGHT_WHITE, fillDisc, GOLD, type Sky, STAR_WHITE, TURN } from './sky';

const EDGE = 2;
const STILL_TWINKLE = 0.7;

export interface Star {
  x: number;
  y: number;
  radius: number;
  /** Radians per second. */
  twinkleRate: number;
  phase: number;
  /** 0 far to 1 near; near stars are larger, brighter and faster. */
  depth: number;
}

interface ShootingStar {
  x: number;
  y: number;
  velocityX: number;
  velocityY: number;
  lifeS: number;
}

export function makeStars(count: number, width: number, height: number): Star[] {
  return Array.from({ length: count }, () => {
    const depth = Math.random();
    return {
      x: Math.random() * width,
      y: Math.random() * height,
      radius: 0.4 + depth * 1.1,
      twinkleRate: 0.3 + Math.random() * 1.6,
      phase: Math.random() * TURN,
      depth,
    };
  });
}

export function drawStars(sky: Sky, stars: readonly Star[], stepS: number, timeS: number): void {
  const { context, isStill } = sky;
  context.fillStyle = `rgb(${STAR_WHITE})`;
  for (const star of stars) {
    if (!isStill) driftStar(star, stepS, sky);
    const wave = Math.abs(Math.sin(timeS * star.twinkleRate + star.phase));
    const twinkle = isStill ? STILL_TWINKLE : 0.45 + 0.55 * wave;
    fillDisc(context, star.x, star.y, star.radius, (0.18 + 0.5 * star.depth) * twinkle);
  }
  context.globalAlpha = 1;
}

function driftStar(star: Star, stepS: number, { width, height }: Sky) {
  star.y += stepS * (14 + 55 * star.depth);
  star.x += stepS * (star.depth - 0.45) * 8;
  if (star.y > height + EDGE) {
    star.y = -EDGE;
    star.x = Math.random() * width;
  }
  if (star.x > width + EDGE) star.x = -EDGE;
  else if (star.x < -EDGE) star.x = width + EDGE;
}

const SHOOTING_LIFE_S = 1.6;

/** Now and then one star falls, never two at once. */
export function createShootingStars() {
  let current: ShootingStar | null = null;
  let waitS = 3 + Math.random() * 6;

  return function drawShootingStar(sky: Sky, stepS: number): void {
    waitS -= stepS;
    if (!current && waitS <= 0) {
      current = launch(sky);
      waitS = 6 + Math.random() * 10;
    }
    if (!current) return;
    current.lifeS += stepS;
    current.x += current.velocityX * stepS;
    current.y += current.velocityY * stepS;
    const left = 1 - current.lifeS / SHOOTING_LIFE_S;
    if (left <= 0) current = null;
    else drawTail(sky.context, current, left);
  };
}

function launch({ width, height }: Sky): ShootingStar {
  const fromLeft = Math.random() < 0.5;
  const speed = 180 + Math.random() * 160;
  return {
    x: fromLeft ? -40 : width + 40,
    y: Math.random() * 0.6 * height,
    velocityX: fromLeft ? speed : -speed,
    velocityY: speed * (0.25 + Math.random() * 0.25),
    lifeS: 0,
  };
}

function drawTail(context: CanvasRenderingContext2D, star: ShootingStar, left: number) {
  const tailX = star.x - 0.09 * star.velocityX;
  const tailY = star.y - 0.09 * star.velocityY;
  const glow = context.createLinearGradient(star.x, star.y, tailX, tailY);
  glow.addColorStop(0, `rgba(${GOLD}, ${0.85 * left})`);
  glow.addColorStop(1, `rgba(${GOLD}, 0)`);
  context.strokeStyle = glow;
  context.lineWidth = 1.6;
  context.lineCap = 'round';
  context.beginPath();
  context.moveTo(star.x, star.y);
  context.lineTo(tailX, tailY);
  context.stroke();
  context.fillStyle = `rgb(${BRIGHT_WHITE})`;
  fillDisc(context, star.x, star.y, 1.5, 0.9 * left);
  context.globalAlpha = 1;
}
