import { useFetchedPart } from '../../../../kit/fetched-part';

/** Whoever hears no music never loads it. */
export function FetchedDancer({ intensity }: { intensity: number }) {
  const CabinDancer = useFetchedPart(loadDancer);
  return CabinDancer && <CabinDancer intensity={intensity} />;
}

async function loadDancer() {
  return (await import('./CabinDancer')).CabinDancer;
}
