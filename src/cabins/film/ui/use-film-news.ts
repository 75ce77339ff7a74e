import { useEffect, useEffectEvent } from 'react';
import { useFilm } from '../store';

/** Whoever looks at the cabin sees a film that somebody starts, until it is closed. */
export function useFilmNews(onNews: (isOn: boolean) => void): void {
  const url = useFilm(({ state }) => state?.url);
  const tell = useEffectEvent(onNews);
  useEffect(() => {
    if (!url) return;
    tell(true);
    return () => tell(false);
  }, [url]);
}
