import { BRIDGE_GLOBAL, type PlatformBridge } from '../common/bridge';
import { APPLICATION_VERSION } from '../common/version';
import { createHistoryMembers, type HistoryMembers } from './history';
import { isNativeAndroid } from './mobile';
import { createNotices } from './notices';

/** Builds without a host offer a part of the members: test each before use. */
export type AvailableBridge = Partial<PlatformBridge & Pick<HistoryMembers, 'historyGet'>>;

/** Members that the page serves itself where no desktop host does. */
export type BridgeSubstitutes = Omit<AvailableBridge, 'platform' | 'version'>;

const DESKTOPS = ['win32', 'darwin', 'linux'];

let merged: AvailableBridge | null = null;

/** The desktop host's own object, or null. It is frozen: nothing on the page can change it. */
export function getHostBridge(): Readonly<AvailableBridge> | null {
  const host = (globalThis as Record<string, unknown>)[BRIDGE_GLOBAL];
  return typeof host === 'object' && host !== null ? host : null;
}

export function hasDesktopHost(): boolean {
  return DESKTOPS.includes(getHostBridge()?.platform ?? '');
}

/** All members that this build has, from the host and from the page's substitutes. */
export function getBridge(): AvailableBridge {
  merged ??= mergeBridge({});
  return merged;
}

/**
 * Adds what the page serves itself. A desktop host on Windows serves everything, so there the
 * substitutes stay unused; a host on another system keeps its other members.
 */
export function installSubstitutes(substitutes: BridgeSubstitutes): void {
  merged = mergeBridge(substitutes);
}

function mergeBridge(substitutes: BridgeSubstitutes): AvailableBridge {
  const host = withHistorySteps(getHostBridge());
  if (host?.platform === 'win32') return host;
  const android = isNativeAndroid();
  if (host) return { ...host, ...substitutes, ...(android && { platform: 'android' }) };
  return {
    platform: android ? 'android' : 'web',
    version: APPLICATION_VERSION,
    ...pageSubstitutes,
    ...substitutes,
  };
}

/** Long chats reach a host that offers the small steps through them. */
function withHistorySteps(host: Readonly<AvailableBridge> | null) {
  if (!host) return null;
  const { historyKeys, historyRead, historyEdit, historyDelete } = host;
  if (!historyKeys || !historyRead || !historyEdit || !historyDelete) return host;
  const steps = { historyKeys, historyRead, historyEdit, historyDelete };
  return { ...host, ...createHistoryMembers(steps) };
}

const pageSubstitutes = {
  logWrite(line) {
    console.log(line);
  },
  ...createNotices(),
  windowFlash: async () => ({ ok: true }),
  windowFocus: async () => ({ ok: true }),
  windowIsFocused: async () => document.hasFocus(),
  setCloseToTray: async () => ({ ok: true, closeToTray: false }),
} satisfies BridgeSubstitutes;
