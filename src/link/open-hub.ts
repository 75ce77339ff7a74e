/** Leads to where the user sees what goes on with this device. */
export function openLinkHub(): void {
  window.dispatchEvent(new CustomEvent('orvanta-open-screen', { detail: 'link' }));
  // The page may be open already, and scrolled down.
  requestAnimationFrame(() => document.querySelector('.link-session')?.scrollIntoView());
}
