import { phonePlugin } from '../bridge/mobile';

/** Whether nobody can see the page now. */
export async function appInBackground(): Promise<boolean> {
  return document.hidden || appCovered();
}

/**
 * Whether another app, or the lock screen, lies over this one, although the page believes that it is
 * seen. A phone that can't say it counts as covered: a notice too many is better than a message that
 * nobody has seen and that counts as read.
 */
export async function appCovered(): Promise<boolean> {
  const service = phonePlugin('KeepAlive');
  if (!service) return false;
  try {
    return (await service.appCovered()).covered === true;
  } catch {
    return true;
  }
}
