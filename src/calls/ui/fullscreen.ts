import { useCallback, useEffect, useState } from 'react';

/**
 * Lets the call fill the screen, or at least the window where the system refuses. It ends with
 * `isPossible`. The whole page goes along, so what opens over the call is seen there, too.
 */
export function useFullscreen(isPossible: boolean): [isFull: boolean, toggle: () => void] {
  const [isFull, setFull] = useState(false);

  useEffect(() => {
    if (!isPossible) return;
    const follow = () => setFull(document.fullscreenElement !== null);
    document.addEventListener('fullscreenchange', follow);
    return () => {
      document.removeEventListener('fullscreenchange', follow);
      setFull(false);
      if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
    };
  }, [isPossible]);

  const toggle = useCallback(() => {
    const change = document.fullscreenElement
      ? document.exitFullscreen()
      : document.documentElement.requestFullscreen();
    change.catch(() => setFull((before) => !before));
  }, []);
  return [isFull, toggle];
}
