import { create } from 'zustand';

/** What is shown in the open cabin, from here and to the user. */
interface ScreensView {
  /** This device shows its screen. */
  readonly isSharing: boolean;
  /** The devices that watch it, by nick. */
  readonly viewers: readonly string[];
  readonly watched: WatchedScreen | null;
  /** Of a watched screen, from 0 to 2; 1 is as it comes. */
  readonly volume: number;
}

export interface WatchedScreen {
  /** The device that shows it. */
  readonly nick: string;
  /** null until it comes. */
  readonly picture: MediaStreamTrack | null;
  readonly hasSound: boolean;
}

export const useScreens = create<ScreensView>()(() => ({
  ...{ isSharing: false, viewers: [], watched: null, volume: 1 },
}));

export function setScreenVolume(volume: number): void {
  useScreens.setState({ volume: Math.min(2, Math.max(0, volume)) });
}
