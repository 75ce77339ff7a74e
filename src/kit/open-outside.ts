/** Opens the link outside the client: on the desktop the system does it. */
export function openOutside(link: string): void {
  window.open(link, '_blank', 'noopener,noreferrer');
}
