export type MenuMove = 'ArrowDown' | 'ArrowUp' | 'Home' | 'End';

const FOCUSABLE =
  'button:enabled, input:enabled, select:enabled, textarea:enabled, a[href], [tabindex]:not([tabindex="-1"])';
const BUTTON_LIKE_INPUTS = ['button', 'checkbox', 'radio', 'submit', 'reset', 'image'];

export function findFocusable(header: Element | null): HTMLElement[] {
  return header ? [...header.querySelectorAll<HTMLElement>(FOCUSABLE)] : [];
}

/** Whether the element needs the arrow keys itself. */
export function isTextField(element: Element): boolean {
  if (element.role === 'slider' || element.matches('textarea, select')) return true;
  return element instanceof HTMLInputElement && !BUTTON_LIKE_INPUTS.includes(element.type);
}

/** What a key means in a menu; null leaves the key to whoever has the focus. */
export function moveForKey(
  key: string,
  withShift: boolean,
  hasHeaderFocus: boolean,
  isInField: boolean,
): MenuMove | 'close' | null {
  if (key === 'Tab') {
    if (!hasHeaderFocus) return 'close';
    return withShift ? 'ArrowUp' : 'ArrowDown';
  }
  if (isInField) return null;
  return key === 'ArrowDown' || key === 'ArrowUp' || key === 'Home' || key === 'End' ? key : null;
}

/** The next place that can take the focus, going round at the ends; -1 when there is none. */
export function nextEnabledIndex(
  enabled: readonly boolean[],
  current: number,
  move: MenuMove,
): number {
  if (move === 'Home') return enabled.indexOf(true);
  if (move === 'End') return enabled.lastIndexOf(true);
  const count = enabled.length;
  const step = move === 'ArrowDown' ? 1 : -1;
  const start = current < 0 && step < 0 ? count : current;
  for (let distance = 1; distance <= count; distance++) {
    const index = (start + step * distance + count) % count;
    if (enabled[index]) return index;
  }
  return -1;
}
