import type { HostHandlers } from '../common/bridge';

/** Services that this host can't offer, each with the answer that its callers know how to take. */
export const unavailableServices = {
  appSoundStart: () => false,
  appSoundStop: () => true,
} satisfies Partial<HostHandlers>;
