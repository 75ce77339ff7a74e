import { getBridge, getHostBridge } from '../bridge/bridge';
import { isNativeAndroid } from '../bridge/mobile';
import { BuildConfig } from './build';

const PHONE_WIDTH = 920;
const TOUCH_PHONE_WIDTH = 1100;
const TOUCH_PHONE_SHORT_SIDE = 500;

/** A desktop host on any system but Windows counts as the browser build. */
export type PlatformKind = 'desktop' | 'android' | 'web';

export function detectPlatform(): PlatformKind {
  const { platform } = getBridge();
  if (platform === 'win32') return 'desktop';
  return platform === 'android' || isNativeAndroid() ? 'android' : 'web';
}

/**
 * Whether the page can be installed on a phone and woken there. What only such a page needs is loaded
 * behind this. Browsers take pushes from a known gateway alone, so a build without one is none.
 */
export function isWeb(): boolean {
  const { pushGateway, webPushKey } = BuildConfig;
  return Boolean(pushGateway && webPushKey) && !getHostBridge() && !isNativeAndroid();
}

/** @public */
export function looksLikePhone(): boolean {
  try {
    const { clientWidth, clientHeight } = document.documentElement;
    const width = window.innerWidth || clientWidth || 0;
    const height = window.innerHeight || clientHeight || 0;
    if (width <= PHONE_WIDTH || matches(`(max-width: ${PHONE_WIDTH}px)`)) return true;
    if (!matches('(pointer: coarse)')) return false;
    const shorterSide = Math.min(width, height);
    return isStandalone() || shorterSide < TOUCH_PHONE_SHORT_SIDE || width < TOUCH_PHONE_WIDTH;
  } catch {
    return false;
  }
}

/** Whether the page is laid out as a phone. */
export function isMobileShell(): boolean {
  const platform = detectPlatform();
  return platform === 'android' || (platform === 'web' && looksLikePhone());
}

/** Publishes both facts on the root element, where the style sheets select on them. */
export function applyShellDataset(): void {
  if (typeof document === 'undefined') return;
  const { dataset } = document.documentElement;
  dataset.platform = detectPlatform();
  if (isMobileShell()) dataset.mobile = '1';
  else delete dataset.mobile;
}

/** Whether the page runs from its icon, like an application. */
export function isStandalone(): boolean {
  const { standalone } = navigator as { standalone?: boolean };
  return standalone === true || matches('(display-mode: standalone)');
}

function matches(query: string): boolean {
  return window.matchMedia(query).matches;
}
