import { type RefObject, useEffect, useEffectEvent, useLayoutEffect } from 'react';
import { flushSync } from 'react-dom';
import { registerBackHandler } from './back-stack';

/** Open overlays, the newest last: Escape belongs to the one on top. */
const escapeOrder: symbol[] = [];

/** Closes an overlay on Escape or the phone's Back, wherever the focus is, and nothing below it. */
export function useEscape(onClose: () => void): void {
  // Drawn at once, so that the next press meets only what is still open.
  const close = useEffectEvent(() => flushSync(onClose));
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

/** Closes an overlay when something outside it is pressed. A backdrop closes by itself. */
export function useClosingPress(
  overlayRef: RefObject<HTMLElement | null>,
  onClose: () => void,
): void {
  const closeOnPress = useEffectEvent(({ target }: Event) => {
    const isInside = target instanceof Node && overlayRef.current?.contains(target);
    const isBackdrop = target instanceof Element && target.matches('.menu-sheet-backdrop');
    if (!isInside && !isBackdrop) onClose();
  });
  useEffect(() => {
    const controller = new AbortController();
    // Capturing, because the press that opens an overlay is still on its way up to the document.
    const options = { capture: true, signal: controller.signal };
    document.addEventListener('mousedown', (event) => closeOnPress(event), options);
    document.addEventListener('touchstart', (event) => closeOnPress(event), options);
    return () => controller.abort();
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
