import { type RefObject, useEffectEvent, useLayoutEffect } from 'react';
import { registerBackHandler } from './back-stack';

/** Open overlays, the newest last: Escape belongs to the one on top. */
const escapeOrder: symbol[] = [];

/** Closes an overlay on Escape or the phone's Back, wherever the focus is, and nothing below it. */
export function useEscape(onClose: () => void): void {
  const close = useEffectEvent(onClose);
  // Before the overlay is seen: a key pressed at once must not close what lies below.
  useLayoutEffect(() => {
    const overlay = Symbol('overlay');
    escapeOrder.push(overlay);
    function handleKey(event: KeyboardEvent) {
      if (event.key !== 'Escape' || escapeOrder.at(-1) !== overlay) return;
      event.stopPropagation();
      close();
    }
    document.addEventListener('keydown', handleKey, { capture: true });
    const leaveBackStack = registerBackHandler(() => {
      close();
      return true;
    });
    return () => {
      leaveBackStack();
      document.removeEventListener('keydown', handleKey, { capture: true });
      escapeOrder.splice(escapeOrder.indexOf(overlay), 1);
    };
  }, []);
}

/** Where the focus returns once no overlay is left: one may open while another closes. */
let focusToReturn: HTMLElement | null = null;

/** Takes the focus into an overlay and gives it back when the overlay goes. */
export function useBorrowedFocus(
  overlayRef: RefObject<HTMLElement | null>,
  takeFocus: ((overlay: HTMLElement) => void) | null,
): void {
  const take = useEffectEvent((overlay: HTMLElement) => takeFocus?.(overlay));
  const borrows = takeFocus !== null;
  useLayoutEffect(() => {
    const overlay = overlayRef.current;
    if (!borrows || !overlay) return;
    const focused = document.activeElement;
    const isElsewhere = focused !== document.body && !overlay.contains(focused);
    const opener = isElsewhere && focused instanceof HTMLElement ? focused : focusToReturn;
    take(overlay);
    return () => {
      focusToReturn = opener;
      setTimeout(() => {
        const isFree = !document.activeElement || document.activeElement === document.body;
        if (isFree && opener?.isConnected) opener.focus({ preventScroll: true });
        focusToReturn = null;
      });
    };
  }, [overlayRef, borrows]);
}
