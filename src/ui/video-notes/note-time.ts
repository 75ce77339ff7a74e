/** So often at most a film looks for another place while the slider is dragged. */
const SEEK_MS = 100;
/** Often enough for a slider that needs a minute from one end to the other. */
const FOLLOW_MS = 66;
/** Beyond the end of every film. */
const FAR_AWAY_S = 1e101;

export function durationOrZero(value: number): number {
  return Number.isFinite(value) && value > 0 ? value : 0;
}

/** The length of a film, also of one that only says it at its end; 0 when nobody can say. */
export function measureDuration(src: string, signal: AbortSignal): Promise<number> {
  const video = document.createElement('video');
  return new Promise((resolve) => {
    const end = (duration = 0) => {
      resolve(duration);
      video.removeAttribute('src');
      video.load();
    };
    const note = () => {
      const duration = durationOrZero(video.duration);
      if (duration > 0) end(duration);
    };
    video.addEventListener('loadedmetadata', () => {
      if (!durationOrZero(video.duration)) video.currentTime = FAR_AWAY_S;
    });
    video.addEventListener('durationchange', note);
    video.addEventListener('error', () => end());
    signal.addEventListener('abort', () => end());
    video.muted = true;
    video.preload = 'metadata';
    video.src = src;
  });
}

/** Calls back whenever the film has come a little further, and not while it stands still. */
export function followTime(video: HTMLVideoElement, show: () => void): () => void {
  const events = new AbortController();
  let timer: ReturnType<typeof setInterval> | undefined;
  const look = () => {
    clearInterval(timer);
    show();
    if (!video.paused) timer = setInterval(show, FOLLOW_MS);
  };
  for (const name of ['play', 'pause', 'seeked']) {
    video.addEventListener(name, look, { signal: events.signal });
  }
  look();
  return () => {
    events.abort();
    clearInterval(timer);
  };
}

/** Takes a film to where a slider is dragged. */
export function createSeeker(video: HTMLVideoElement) {
  let pending: number | null = null;
  let pause: ReturnType<typeof setTimeout> | undefined;

  function apply(): void {
    pause = undefined;
    if (pending === null) return;
    video.currentTime = pending;
    pending = null;
    pause = setTimeout(apply, SEEK_MS);
  }

  return {
    isDragged: false,
    seek(seconds: number): void {
      pending = Math.max(0, seconds);
      if (!pause) apply();
    },
    /** What is pending comes at once. */
    end(): void {
      clearTimeout(pause);
      apply();
      clearTimeout(pause);
      pause = undefined;
      this.isDragged = false;
    },
  };
}
