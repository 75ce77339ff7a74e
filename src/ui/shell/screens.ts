import type { ComponentType } from 'react';
import { PAGED_SERVICES } from '../../services/pages';
import type { ScreenId } from '../../services/registry';
import { PassportPlace } from './PassportPlace';
import { ServicePlace, ServicesPlace } from './ServicePlaces';

type OtherScreen = Exclude<ScreenId, 'chats'>;

/**
 * What the main area shows in place of the chats. A screen that isn't here can't be opened, and no
 * button leads there.
 */
export const SCREENS: Partial<Record<OtherScreen, ComponentType>> = {
  passport: PassportPlace,
  services: ServicesPlace,
  ...Object.fromEntries(PAGED_SERVICES.map((id) => [id, ServicePlace])),
};

export function hasScreen(screen: ScreenId): boolean {
  return screen === 'chats' || SCREENS[screen] !== undefined;
}
