import { type ComponentType, lazy } from 'react';
import type { ServiceId } from './registry';

type Loader = () => Promise<ComponentType>;

/** The services that have a page. Each page is fetched when somebody opens it first. */
const LOADERS: Partial<Record<ServiceId, Loader>> = {
  partner: async () => (await import('./partner/PartnerHub')).PartnerHub,
  vpn: async () => (await import('./hub/pages')).VpnHub,
  shop: async () => (await import('./hub/pages')).ShopHub,
  sos: async () => (await import('./hub/pages')).SosHub,
  link: async () => (await import('../link/ui/LinkHub')).LinkHub,
  zerorev: async () => (await import('../notes/NotesScreen')).NotesScreen,
};

export function hasPage(id: ServiceId): boolean {
  return LOADERS[id] !== undefined;
}

/** A new attempt to fetch the page. */
export function loadPage(id: ServiceId): ComponentType {
  const load = LOADERS[id];
  return lazy(async () => ({ default: load ? await load() : () => null }));
}
