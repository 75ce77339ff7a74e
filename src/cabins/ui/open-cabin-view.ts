const EVENT = 'orvanta-open-cabin';

/** Leads from the list of cabins into the open one. */
export function openCabinView(): void {
  window.dispatchEvent(new Event(EVENT));
}

export function onOpenCabinView(listener: () => void): () => void {
  window.addEventListener(EVENT, listener);
  return () => window.removeEventListener(EVENT, listener);
}
