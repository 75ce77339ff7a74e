import { drawPlanet, type PlanetLayer } from './planet-drawing';
import type { PlanetLevel } from './planet-levels';

export interface PlanetPicture extends Omit<PlanetLayer, 'markup'> {
  /** A vector picture, so it stays sharp at every size and pixel ratio. */
  url: string;
}

const pictures = new Map<number, readonly PlanetPicture[]>();

/**
 * The pictures that make up a planet, from back to front. Every avatar of a level shares them: a
 * list of 200 would otherwise put 8,000 dots into the page.
 */
export function planetPictures(planet: PlanetLevel): readonly PlanetPicture[] {
  let made = pictures.get(planet.level);
  if (!made) {
    made = drawPlanet(planet).map(({ markup, ...layer }) => ({
      ...layer,
      url: `data:image/svg+xml,${encodeURIComponent(toPicture(planet, markup))}`,
    }));
    pictures.set(planet.level, made);
  }
  return made;
}

function toPicture({ core, edge, glow }: PlanetLevel, markup: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">
<radialGradient id="shade" cx="35%" cy="32%" r="70%">
<stop stop-color="${core}"/><stop offset="1" stop-color="${edge}"/>
</radialGradient>
<radialGradient id="glow">
<stop stop-color="${core}" stop-opacity="${glow * 0.8}"/><stop offset="1" stop-color="${core}" stop-opacity="0"/>
</radialGradient>
<linearGradient id="tail" x1="1" y1="1" x2="0" y2="0">
<stop stop-color="${edge}" stop-opacity=".8"/><stop offset="1" stop-color="${edge}" stop-opacity="0"/>
</linearGradient>
${markup}</svg>`;
}
