/** Lets one picture fill the screen, or ends that. Not every system allows it. */
export function fillScreen(element: Element | null | undefined): void {
  const change = document.fullscreenElement
    ? document.exitFullscreen()
    : element?.requestFullscreen();
  change?.catch(() => {});
}
