export { provideContactLevels } from './contact-levels';
export { PlanetAvatar } from './PlanetAvatar';
/** @public */
export { PlanetBadge } from './PlanetBadge';
