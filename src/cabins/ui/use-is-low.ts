import { useSyncExternalStore } from 'react';

const low = matchMedia('(height <= 480px)');

/** A phone that lies on its side has no room for the round window. */
export function useIsLow(): boolean {
  return useSyncExternalStore(follow, () => low.matches);
}

function follow(update: () => void): () => void {
  low.addEventListener('change', update);
  return () => low.removeEventListener('change', update);
}
