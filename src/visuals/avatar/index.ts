export { PlanetAvatar } from './PlanetAvatar';
/** @public */
export { PlanetBadge } from './PlanetBadge';
