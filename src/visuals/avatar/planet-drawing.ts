import { seededRandom } from '../seeded-random';
import type { PlanetLevel } from './planet-levels';

/** One picture of a planet's stack, in a box of 100 units. */
export interface PlanetLayer {
  /** SVG markup. It may fill with the gradients `shade`, `glow` and `tail`. */
  markup: string;
  /** Names the movement that the stylesheet gives the layer. */
  className?: 'planet-ring' | 'planet-spin' | 'planet-spin slow';
  opacity?: number;
}

const SHADE = 'url(#shade)';

/** The layers of a planet from back to front. A level looks the same wherever it is drawn. */
export function drawPlanet(planet: PlanetLevel): PlanetLayer[] {
  const { level, kind, core, edge, glow } = planet;
  const random = seededRandom(level * 7919);
  const halo = glow > 0.05 ? circle(50, 50, 30 + glow * 18, 'url(#glow)') : '';

  switch (kind) {
    case 'dust':
      return level === 1
        ? [{ markup: scatter(random, planet, planet.particles, 30, 1.2) }]
        : [{ markup: scatter(random, planet, planet.particles, 22, 2) }];
    case 'rock': {
      const outline = rockOutline(random, level === 3 ? 20 : 28);
      const rock = `<path d="${outline}" fill="${SHADE}" stroke="${edge}" stroke-width=".8"/>`;
      const crater = level === 4 ? circle(44, 46, 3.5, edge, 0.55) : '';
      return [{ markup: rock + crater }];
    }
    case 'comet': {
      const tail = '<path d="M58 44L12 20L16 34Z" fill="url(#tail)"/>';
      const sparks = scatter(random, planet, planet.particles / 2, 12, 0.9, [34, 32]);
      return [{ markup: tail + sparks + halo + circle(60, 46, 8, SHADE) }];
    }
    case 'moon': {
      const craters = [
        [40, 42, 5],
        [58, 56, 3.5],
        [55, 38, 2.5],
        [44, 60, 3],
      ] as const;
      const marks = craters.map(([x, y, radius]) => circle(x, y, radius, edge, 0.45));
      return [{ markup: circle(50, 50, 28, SHADE) + marks.join('') }];
    }
    case 'planet': {
      const radius = level === 7 ? 22 : level === 10 ? 32 : 28;
      const shine = level === 9 ? ellipse(44, 40, 9, 4, 'fill="#fff" opacity=".18"') : '';
      return [{ markup: halo + circle(50, 50, radius, SHADE) + shine }];
    }
    case 'gas':
      return drawGasPlanet(planet, halo);
    case 'star':
      return [{ markup: halo + circle(50, 50, 16 + (level - 14) * 5, SHADE) }];
    case 'compact': {
      const beams = `<path d="M50 50L44 4H56ZM50 50L44 96H56Z" fill="${edge}" opacity=".55"/>`;
      const body = circle(50, 50, 7, SHADE);
      if (level !== 19) return [{ markup: halo + body }];
      return [{ markup: halo }, { markup: beams, className: 'planet-spin' }, { markup: body }];
    }
    case 'hole': {
      const size = level - 20;
      const line = `fill="none" stroke="${edge}" stroke-width="${2 + size}"`;
      const ring = ellipse(50, 50, 26 + size * 7, 7 + size * 2, line, -12);
      const hole = `<circle cx="50" cy="50" r="${11 + size * 4}" stroke="${edge}" stroke-width=".8"/>`;
      return [
        { markup: halo },
        { markup: ring, className: 'planet-ring', opacity: 0.85 },
        { markup: hole },
      ];
    }
    case 'quasar': {
      const jets = `<path d="M50 50L47 2H53ZM50 50L47 98H53Z" fill="${edge}" opacity=".7"/>`;
      const disc = ellipse(50, 50, 18, 5, `fill="${edge}" opacity=".5"`, -10);
      return [{ markup: halo + jets + disc + circle(50, 50, 7, SHADE) }];
    }
    case 'galaxy': {
      const markup = halo + galaxyArm(planet, 0) + galaxyArm(planet, 1) + circle(50, 50, 5, core);
      return [{ markup, className: 'planet-spin slow' }];
    }
    case 'universe': {
      const stars = scatter(random, planet, planet.particles, 40, 1.1);
      const rim = `<circle cx="50" cy="50" r="46" fill="none" stroke="${core}" stroke-opacity=".35"/>`;
      return [{ markup: circle(50, 50, 46, edge) + stars + rim }];
    }
    default:
      return kind satisfies never;
  }
}

/** The ring passes behind the planet at the top and in front of it at the bottom. */
function drawGasPlanet({ edge, ring }: PlanetLevel, halo: string): PlanetLayer[] {
  const bands = [-12, -4, 5, 13].map((offset) =>
    ellipse(50, 50 + offset, 28 - Math.abs(offset) * 0.6, 2.2, `fill="${edge}" opacity=".22"`),
  );
  const body = circle(50, 50, 30, SHADE) + bands.join('');
  if (!ring) return [{ markup: halo + body }];
  const line = `fill="none" stroke="${edge}" stroke-width="2.4"`;
  const front = `<path d="M6 50A44 11 0 0 0 94 50" ${line} opacity=".85" transform="rotate(-16 50 50)"/>`;
  return [
    { markup: halo },
    { markup: ellipse(50, 50, 44, 11, line, -16), className: 'planet-ring', opacity: 0.7 },
    { markup: body + front },
  ];
}

function scatter(
  random: () => number,
  { core, edge }: PlanetLevel,
  count: number,
  reach: number,
  largest: number,
  [centreX, centreY]: readonly [number, number] = [50, 50],
): string {
  let markup = '';
  for (let index = 0; index < count; index++) {
    // The order of the four draws decides where every dot lies.
    const angle = random() * 2 * Math.PI;
    const distance = Math.sqrt(random()) * reach;
    const radius = 0.4 + random() * largest;
    const opacity = 0.4 + random() * 0.6;
    const x = centreX + Math.cos(angle) * distance;
    const y = centreY + Math.sin(angle) * distance;
    markup += circle(x, y, radius, index % 3 ? core : edge, opacity);
  }
  return markup;
}

function rockOutline(random: () => number, size: number): string {
  const points = Array.from({ length: 11 }, (_, index) => {
    const angle = (index / 11) * 2 * Math.PI;
    const distance = size * (0.72 + random() * 0.32);
    const x = 50 + Math.cos(angle) * distance;
    const y = 50 + Math.sin(angle) * distance;
    return `${x.toFixed(2)},${y.toFixed(2)}`;
  });
  return `M${points.join('L')}Z`;
}

function galaxyArm({ core, edge }: PlanetLevel, arm: number): string {
  let markup = '';
  for (let dot = 0; dot < 22; dot++) {
    const along = dot / 22;
    const angle = arm * Math.PI + along * 4.2;
    const distance = 4 + along * 36;
    const x = 50 + Math.cos(angle) * distance;
    const y = 50 + Math.sin(angle) * distance * 0.62;
    markup += circle(x, y, 1.6 - along, along < 0.3 ? core : edge, 1 - along * 0.6);
  }
  return markup;
}

function circle(x: number, y: number, radius: number, fill: string, opacity = 1): string {
  const place = `cx="${short(x)}" cy="${short(y)}" r="${short(radius)}"`;
  return `<circle ${place} fill="${fill}" opacity="${short(opacity)}"/>`;
}

function ellipse(x: number, y: number, rx: number, ry: number, paint: string, tilt = 0): string {
  const place = `cx="${x}" cy="${y}" rx="${short(rx)}" ry="${ry}"`;
  return `<ellipse ${place} ${paint} transform="rotate(${tilt} 50 50)"/>`;
}

function short(value: number): number {
  return Math.round(value * 100) / 100;
}
