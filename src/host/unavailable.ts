import type { HostHandlers } from '../common/bridge';

/** Services that this host can't offer, each with the answer that its callers know how to take. */
export const unavailableServices = {
  linkScreens: () => [],
  linkUseScreen: () => false,
  linkArm: () => false,
  linkInput: () => false,
  linkTunnels: () => ({
    platform: process.platform,
    sshText: '',
    sshError: '',
    tsFound: false,
    tsText: '',
    tsError: '',
  }),
  linkTunnelStart: () => ({ text: '', error: '', code: null }),
  linkTunnelOpen: () => false,

  appSoundStart: () => false,
  appSoundStop: () => true,
} satisfies Partial<HostHandlers>;
