import { useEffect, useEffectEvent, useState } from 'react';
import { useFilm } from '../film/store';
import { useScreens } from '../screen/state';
import type { CabinPanel } from './open-cabin-view';

/**
 * A film that somebody starts comes into sight, and so does a screen that the user wants to watch.
 * Whoever has left the film for it gets back when it ends. Who only comes back to the cabin finds there
 * what they have asked for, and no film that they have turned away from.
 */
export function useStageNews(
  panel: CabinPanel | null,
  onPanel: (panel: CabinPanel | null) => void,
): void {
  const film = useFilm(({ state }) => state?.url);
  const screen = useScreens(({ watched }) => watched?.nick);
  const [firstFilm] = useState(film);
  const showFilm = useEffectEvent(() => {
    const isWanted = panel === null && !useFilm.getState().isLeft;
    if (film !== firstFilm || isWanted) onPanel('film');
  });
  const endFilm = useEffectEvent(() => {
    if (panel === 'film') onPanel(null);
  });
  useEffect(() => {
    if (!film) return;
    showFilm();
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
