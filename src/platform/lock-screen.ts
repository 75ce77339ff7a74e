import { phonePlugin } from '../bridge/mobile';

/** The phone's lock screen, over which a call may show the app. No other machine has one. */
export const lockScreen = {
  async isOver(): Promise<boolean> {
    try {
      const state = await phonePlugin('KeepAlive')?.lockscreenState();
      return state?.overLockscreen === true;
    } catch {
      return false;
    }
  },
  /** Ends when the phone has done it, or can't; `isOver` tells. */
  async exit(): Promise<void> {
    await phonePlugin('KeepAlive')
      ?.exitLockscreen()
      .catch(() => {});
  },
};
