/** The pictures of this screen that others may be looking at. */
let pictures: MediaStreamTrack[] = [];
const listeners = new Set<() => void>();

/** For those who must not show others what the user sees. */
export const shownScreen = {
  isSeen: (): boolean => pictures.some(({ readyState }) => readyState === 'live'),

  /** Whoever captures the screen says so before anybody gets the picture. */
  begin(picture: MediaStreamTrack): void {
    pictures = [...pictures.filter(({ readyState }) => readyState === 'live'), picture];
    for (const listener of listeners) listener();
  },

  /** Calls back whenever one more picture begins; gives the end of that. */
  onBegin(listener: () => void): () => void {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
};
