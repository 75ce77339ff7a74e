const EVENT = 'orvanta-open-cabin';

/** What can stand in place of the stage. */
export type CabinPanel = 'access' | 'film' | 'log' | 'map' | 'tunora';

/** Leads from the list of cabins into the open one. */
export function openCabinView(panel?: CabinPanel): void {
  window.dispatchEvent(new CustomEvent(EVENT, { detail: panel }));
}

export function onOpenCabinView(listener: (panel?: CabinPanel) => void): () => void {
  const take = (event: Event) => listener((event as CustomEvent<CabinPanel | undefined>).detail);
  window.addEventListener(EVENT, take);
  return () => window.removeEventListener(EVENT, take);
}
