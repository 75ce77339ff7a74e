import { fibonacciSphere } from '../sphere';
import { drawBlackHole, makeDiskParticles } from './black-hole';
import { drawDotSphere } from './dot-sphere';
import { drawGlitter, makeSparks } from './glitter';
import type { Sky } from './sky';
import { createShootingStars, drawStars, makeStars } from './stars';
import { drawPlanet, drawVortex } from './vortex';

export type BackdropMode = 'stars' | 'sphere' | 'vortex' | 'blackhole' | 'glitter';

export interface BackdropOptions {
  mode: BackdropMode;
  /** Factor on the number of every kind of element. */
  density: number;
  /** Puts a planet into the eye of the vortex. */
  planet: boolean;
  isPhone: boolean;
}

export function createBackdrop({ mode, density, planet, isPhone }: BackdropOptions) {
  const turnRate = (mode === 'vortex' ? -0.48 : 0.22) * (isPhone ? 0.1 / 0.22 : 1);
  const drawShootingStar = createShootingStars();
  let rotation = 0;
  /** How long it has been moving. */
  let timeS = 0;
  let elements = makeElements(1, 1);

  function makeElements(width: number, height: number) {
    const area = width * height;
    const stars = isPhone ? Math.min(80, area / 16_000) : Math.min(200, area / 8000);
    return {
      stars: makeStars(Math.round(stars * density), width, height),
      sphere: fibonacciSphere(Math.round((isPhone ? 90 : 420) * density)),
      disk: makeDiskParticles(Math.round((isPhone ? 40 : 180) * density)),
      sparks: makeSparks(Math.round((isPhone ? 22 : 90) * density)),
    };
  }

  return {
    /** Spreads the elements anew; what is in flight and the turning go on. */
    resize(width: number, height: number): void {
      elements = makeElements(width, height);
    },

    draw(sky: Sky, stepS: number): void {
      const { stars, sphere, disk, sparks } = elements;
      const { width, height } = sky;
      const shorter = Math.min(width, height);
      timeS += stepS;
      if (!sky.isStill) rotation += stepS * turnRate;
      sky.context.clearRect(0, 0, width, height);
      switch (mode) {
        case 'sphere':
          drawStars(sky, stars, 0.35 * stepS, timeS);
          drawDotSphere(sky, sphere, rotation, {
            x: 0.5 * width,
            y: 0.54 * height,
            radius: 0.28 * shorter,
          });
          return;
        case 'vortex': {
          const eyeRadius = planet ? 0.21 * shorter : 0;
          drawStars(sky, stars, 0.2 * stepS, timeS);
          drawVortex(sky, rotation, 1.06 * eyeRadius);
          if (planet) drawPlanet(sky, sphere, rotation, eyeRadius);
          return;
        }
        case 'blackhole':
          drawStars(sky, stars, 0.15 * stepS, timeS);
          drawBlackHole(sky, disk, stepS);
          return;
        case 'glitter':
          drawGlitter(sky, sparks, stepS);
          return;
        default:
          drawStars(sky, stars, stepS, timeS);
          if (!sky.isStill) drawShootingStar(sky, stepS);
      }
    },
  };
}
