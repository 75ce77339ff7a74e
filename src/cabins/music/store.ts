import { create } from 'zustand';
import type { ClockEstimate } from '../lead/clock';
import type { TrackState } from './songs';
import type { MusicState } from './state';

/** A file or link on its way into the queue. */
export interface TrackUpload {
  readonly id: string;
  readonly name: string;
  readonly phase: 'decode' | 'upload' | 'sent' | 'done' | 'error';
  readonly error?: string;
}

/** The music of the open cabin, as screens show it. Where the song is they ask `readHead()`. */
interface MusicView {
  readonly state: MusicState | null;
  /** This device decides what plays. */
  readonly isLeader: boolean;
  /** Somebody does, and is there. */
  readonly isLed: boolean;
  /** Just come in: what plays here will be known in a moment. */
  readonly isAsking: boolean;
  /** The others here would understand a question. */
  readonly isHeard: boolean;
  /** null for the leader, and until the clocks have been compared. */
  readonly clock: ClockEstimate | null;
  readonly uploads: readonly TrackUpload[];
  /** What has become of the present song's file here. */
  readonly song: TrackState | null;
}

export const NO_MUSIC: MusicView = {
  ...{ state: null, isLeader: false, isLed: false, isAsking: false, isHeard: false },
  ...{ clock: null, uploads: [], song: null },
};

export const useMusic = create<MusicView>()(() => NO_MUSIC);
