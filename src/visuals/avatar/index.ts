export { useStoredLevel } from './contact-levels';
export { PlanetAvatar } from './PlanetAvatar';
export { PlanetBadge } from './PlanetBadge';
