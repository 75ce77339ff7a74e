import { type KeyboardEvent, type SyntheticEvent, useEffect } from 'react';
import { musicRoomManager } from '../session/manager';

const PRESSABLE =
  'input, textarea, select, button, summary, a[href], [role=menuitem], [role=dialog]';

/** Ends with the release, and with whatever could lose it: nobody is heard for longer than they mean. */
let hold: { by: 'key' | 'pointer'; listeners: AbortController } | null = null;

function startTalking(by: 'key' | 'pointer'): void {
  if (hold) return;
  const listeners = new AbortController();
  const { signal } = listeners;
  hold = { by, listeners };
  window.addEventListener('keyup', ({ code }) => code === 'Space' && stopTalking(), { signal });
  window.addEventListener('blur', stopTalking, { signal });
  document.addEventListener('visibilitychange', stopTalking, { signal });
  musicRoomManager.pttDown();
}

export function stopTalking(): void {
  if (!hold) return;
  hold.listeners.abort();
  hold = null;
  musicRoomManager.pttUp();
}

/** While a key is held, the pointer may cross the button. */
function releasePointer(): void {
  if (hold?.by === 'pointer') stopTalking();
}

/** For a button that is held to talk. */
export function pttHandlers() {
  return {
    'data-ptt': '1',
    onPointerDown: () => startTalking('pointer'),
    onPointerUp: releasePointer,
    onPointerCancel: releasePointer,
    onPointerLeave: releasePointer,
    onKeyDown: ({ code }: KeyboardEvent) => code === 'Space' && startTalking('key'),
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
      startTalking('key');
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
