import type { PhoneRoute } from '../../bridge/phone-plugins';

/** Where a call sounds, as the Android shell names it. */
export type NativeRoute = PhoneRoute;
export type CallRoute = 'ear' | 'bt' | 'wired' | 'speaker';
export type Headset = 'bt' | 'wired';

export interface RouteOptions {
  available: readonly NativeRoute[];
  /** What the user has picked. */
  choice: NativeRoute | null;
  /** The headset that came last. */
  recent: Headset | null;
}

export function toCallRoute(route: NativeRoute): CallRoute {
  return route === 'earpiece' ? 'ear' : route;
}

/** The user's choice while it is there, then the headset that came last, then any. */
export function chooseCallRoute({ available, choice, recent }: RouteOptions): NativeRoute {
  const order = [choice, recent, 'bt', 'wired', 'earpiece'] as const;
  return order.find((route) => route !== null && available.includes(route)) ?? 'speaker';
}

export function nextRecentHeadset(
  before: readonly NativeRoute[],
  after: readonly NativeRoute[],
  current: Headset | null,
): Headset | null {
  // At first everything is new, and nobody has just put it on.
  if (before.length === 0) return current;
  const isNew = (route: Headset) => after.includes(route) && !before.includes(route);
  return (['bt', 'wired'] as const).find(isNew) ?? current;
}

export function headsetOf(route: CallRoute, options: RouteOptions): Headset | null {
  const likely = route === 'speaker' ? chooseCallRoute({ ...options, choice: null }) : route;
  return likely === 'bt' || likely === 'wired' ? likely : null;
}
