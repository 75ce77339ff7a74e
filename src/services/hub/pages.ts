/** These pages are small and alike, so they are fetched together. */
export { ShopHub } from './ShopHub';
export { SosHub } from './SosHub';
export { VpnHub } from './VpnHub';
