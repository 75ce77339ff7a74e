import { useEffect, useEffectEvent } from 'react';
import { useFilm } from '../film/store';
import { useScreens } from '../screen/state';
import type { CabinPanel } from './open-cabin-view';

/**
 * A film that somebody starts comes into sight, and so does a screen that the user wants to watch.
 * Whoever has left the film for it gets back when it ends.
 */
export function useStageNews(
  panel: CabinPanel | null,
  onPanel: (panel: CabinPanel | null) => void,
): void {
  const film = useFilm(({ state }) => state?.url);
  const screen = useScreens(({ watched }) => watched?.nick);
  const show = useEffectEvent(onPanel);
  const endFilm = useEffectEvent(() => {
    if (panel === 'film') onPanel(null);
  });
  useEffect(() => {
    if (!film) return;
    show('film');
    return () => endFilm();
  }, [film]);
  const leaveFilm = useEffectEvent(() => {
    onPanel(null);
    return panel === 'film';
  });
  const goBack = useEffectEvent(() => {
    if (panel === null && film) onPanel('film');
  });
  useEffect(() => {
    if (!screen) return;
    const wasAtFilm = leaveFilm();
    return () => {
      if (wasAtFilm) goBack();
    };
  }, [screen]);
}
