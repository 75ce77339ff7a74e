let sounding: HTMLMediaElement | null = null;

/** Of all that people play, only the newest is heard. Call it when something begins to play. */
export function soundAlone(element: HTMLMediaElement): void {
  if (sounding !== element) silence();
  sounding = element;
}

/** Pauses what plays, as for a microphone that would hear it. */
export function silence(): void {
  sounding?.pause();
  sounding = null;
}
