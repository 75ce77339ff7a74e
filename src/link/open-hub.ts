/** Leads to where the user sees what goes on with this device. */
export function openLinkHub(): void {
  window.dispatchEvent(new CustomEvent('orvanta-open-screen', { detail: 'link' }));
}
