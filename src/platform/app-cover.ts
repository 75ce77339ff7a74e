import { phonePlugin } from '../bridge/mobile';
import { lockScreen } from './lock-screen';

/**
 * Whether another app, or the lock screen, lies over this one, although the page believes that it is
 * seen. A phone that can't say it counts as covered: who calls must be noticed, and nobody is told of
 * reading that may not have happened.
 */
export async function appCovered(): Promise<boolean> {
  return (await askWhetherCovered()) ?? true;
}

/**
 * Whether the user can't see the chats. Over its lock screen a phone shows calls and nothing else.
 * Where it can't say how things are, the page is believed.
 */
export async function appInBackground(): Promise<boolean> {
  return document.hidden || (await askWhetherCovered()) === true || lockScreen.isOver();
}

async function askWhetherCovered(): Promise<boolean | null> {
  const service = phonePlugin('KeepAlive');
  if (!service) return false;
  try {
    return (await service.appCovered()).covered === true;
  } catch {
    return null;
  }
}
