import { Capacitor, CapacitorHttp, registerPlugin } from '@capacitor/core';
import type { PhonePlugins } from './phone-plugins';

/** The runtime registers its own plugin itself, and each must be registered once. */
const opened = new Map<keyof PhonePlugins, unknown>([['CapacitorHttp', CapacitorHttp]]);

/** Whether the page runs inside the Android shell. */
export function isNativeAndroid(): boolean {
  return Capacitor.getPlatform() === 'android';
}

/** Whether the shell was built with this plugin. */
export function hasPhonePlugin(name: string): boolean {
  if (!isNativeAndroid()) return false;
  // It would write keys, passwords and messages that cross into the phone's log.
  Object.assign(Capacitor, { isLoggingEnabled: false });
  return Capacitor.isPluginAvailable(name);
}

/**
 * What the phone itself does for the page, or undefined in every other build and where the shell was
 * built without it. Don't return it from an async function: it answers to every name, `then` too.
 */
export function phonePlugin<Name extends keyof PhonePlugins>(
  name: Name,
): PhonePlugins[Name] | undefined {
  if (!hasPhonePlugin(name)) return undefined;
  if (!opened.has(name)) opened.set(name, registerPlugin(name));
  return opened.get(name) as PhonePlugins[Name];
}
