/** For the heading of a screen that takes another's place: the keyboard goes on from there. */
export function takeFocus(heading: HTMLElement | null): void {
  heading?.focus({ preventScroll: true });
}
