import { isNativeAndroid, phonePlugin } from '../bridge/mobile';
import type { ScreenInsets } from '../bridge/phone-plugins';

const SIDES = ['top', 'bottom', 'left', 'right'] as const;

let insets: ScreenInsets = { top: 0, bottom: 0, left: 0, right: 0 };

/** Keeps the page clear of the phone's system bars. Browsers tell the style sheets themselves. */
export function initScreenInsets(): void {
  if (!isNativeAndroid()) return;
  void readInsets();
  // Whatever moves the bars gives the page another size, or happens while it is away.
  window.addEventListener('resize', readInsets);
  document.addEventListener('visibilitychange', readInsets);
}

/** Makes the bar with the clock a part of the page, which is dark. */
export function blendStatusBar(): void {
  const bar = phonePlugin('StatusBar');
  bar?.setStyle({ style: 'DARK' }).catch(() => {});
  bar?.setBackgroundColor({ color: '#06060b' }).catch(() => {});
}

/** What the phone says now, or null where it says nothing. */
export async function getScreenInsets(): Promise<ScreenInsets | null> {
  try {
    const report = await phonePlugin('KeepAlive')?.screenInsets();
    if (!report) return null;
    const { top, bottom, left, right } = report;
    return { top: px(top), bottom: px(bottom), left: px(left), right: px(right) };
  } catch {
    return null;
  }
}

async function readInsets(): Promise<void> {
  const report = await getScreenInsets();
  // After a failure the next change asks again.
  if (report) applyScreenInsets(report);
}

function applyScreenInsets(next: ScreenInsets): void {
  // While it changes windows, the system reports bars that have no size.
  if (next.top === 0 && next.bottom === 0 && (insets.top !== 0 || insets.bottom !== 0)) return;
  insets = next;
  const { style } = document.documentElement;
  for (const side of SIDES) style.setProperty(`--sys-${side}`, `${next[side]}px`);
}

function px(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
}
