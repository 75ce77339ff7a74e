import { restSurfaces } from '../../visuals/frames';

const REST_AFTER_MS = 10_000;

const SIGNS_OF_USE = ['focus', 'pointermove', 'pointerdown', 'wheel', 'keydown'] as const;

/**
 * Stops every endless movement while nobody uses the window: it would keep the processor busy all
 * day. Under a dialog it rests in any case. What moves once, such as a message that comes in, still does.
 */
export function restWithUser(): () => void {
  const controller = new AbortController();
  const { signal } = controller;
  const resting = new Set<Animation>();
  const films = new Set<HTMLVideoElement>();
  let lastUseMs = performance.now();
  let hasDialog = false;

  const isCovered = ({ effect }: Animation) =>
    hasDialog && effect instanceof KeyframeEffect && !!effect.target?.closest('.app-shell');

  function pause(isMeant: (animation: Animation) => boolean): void {
    for (const animation of document.getAnimations()) {
      const isEndless = animation.effect?.getTiming().iterations === Number.POSITIVE_INFINITY;
      if (!isEndless || animation.playState !== 'running' || !isMeant(animation)) continue;
      animation.pause();
      resting.add(animation);
    }
  }

  function rest(): void {
    restSurfaces(true);
    // What has left the page since would stay in memory until the user is back.
    for (const animation of resting) {
      if (animation.playState !== 'paused') resting.delete(animation);
    }
    for (const film of films) if (!film.isConnected) films.delete(film);
    pause(() => true);
    for (const film of document.querySelectorAll<HTMLVideoElement>('video[loop]')) {
      if (film.paused || !film.muted) continue;
      film.pause();
      films.add(film);
    }
    // Each blink of the cursor would draw a frame.
    document.body.style.setProperty('caret-animation', 'manual');
  }

  function wake(): void {
    lastUseMs = performance.now();
    restSurfaces(false);
    for (const animation of resting) {
      if (isCovered(animation)) continue;
      // One whose element is gone would start again.
      if (animation.playState === 'paused') animation.play();
      resting.delete(animation);
    }
    for (const film of films) film.play().catch(() => {});
    films.clear();
    document.body.style.removeProperty('caret-animation');
  }

  let timer = setTimeout(watch, REST_AFTER_MS);
  function watch(): void {
    const untilRestMs = lastUseMs + REST_AFTER_MS - performance.now();
    // Again and again, because something may begin to move meanwhile.
    if (untilRestMs <= 0) rest();
    else pause(isCovered);
    timer = setTimeout(watch, untilRestMs > 0 ? untilRestMs : REST_AFTER_MS);
  }
  const dialogs = new MutationObserver(() => {
    const had = hasDialog;
    hasDialog = document.querySelector('body > .modal') !== null;
    if (hasDialog) pause(isCovered);
    else if (had) wake();
  });
  dialogs.observe(document.body, { childList: true });
  window.addEventListener('blur', rest, { signal });
  for (const sign of SIGNS_OF_USE) {
    window.addEventListener(sign, wake, { signal, passive: true, capture: true });
  }
  return () => {
    controller.abort();
    dialogs.disconnect();
    clearTimeout(timer);
    hasDialog = false;
    wake();
  };
}
