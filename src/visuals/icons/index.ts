export { Emblem } from './Emblem';
export { Icon, type IconName } from './Icon';
