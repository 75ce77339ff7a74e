import { type KeyboardEvent, type SyntheticEvent, useEffect } from 'react';
import { musicRoomManager } from '../session/manager';

const PRESSABLE =
  'input, textarea, select, button, summary, a[href], [role=menuitem], [role=dialog]';

/** Ends with the release, and with whatever could lose it: nobody is heard for longer than they mean. */
let hold: AbortController | null = null;

function startTalking(): void {
  if (hold) return;
  hold = new AbortController();
  const { signal } = hold;
  window.addEventListener('keyup', ({ code }) => code === 'Space' && stopTalking(), { signal });
  window.addEventListener('blur', stopTalking, { signal });
  document.addEventListener('visibilitychange', stopTalking, { signal });
  musicRoomManager.pttDown();
}

export function stopTalking(): void {
  if (!hold) return;
  hold.abort();
  hold = null;
  musicRoomManager.pttUp();
}

/** For a button that is held to talk. */
export function pttHandlers() {
  return {
    'data-ptt': '1',
    onPointerDown: startTalking,
    onPointerUp: stopTalking,
    onPointerCancel: stopTalking,
    onPointerLeave: stopTalking,
    onKeyDown: ({ code }: KeyboardEvent) => code === 'Space' && startTalking(),
    // A long press would ask for a menu.
    onContextMenu: (event: SyntheticEvent) => event.preventDefault(),
  };
}

/** As long as a screen shows it, the blank key talks too, except where it has a meaning already. */
export function useTalkKey(isActive: boolean): void {
  useEffect(() => {
    if (!isActive) return;
    function take(event: globalThis.KeyboardEvent) {
      if (event.code !== 'Space') return;
      if (!hold && (event.repeat || isInteractiveTarget(document.activeElement))) return;
      event.preventDefault();
      startTalking();
    }
    window.addEventListener('keydown', take);
    return () => {
      window.removeEventListener('keydown', take);
      stopTalking();
    };
  }, [isActive]);
}

/** Whether the blank key writes or presses something there. */
function isInteractiveTarget(target: unknown): boolean {
  if (!(target instanceof HTMLElement) || target.closest('[data-ptt]')) return false;
  return target.isContentEditable || target.closest(PRESSABLE) !== null;
}
