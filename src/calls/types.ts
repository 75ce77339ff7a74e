import type { BareJid } from '../common/jid';

export type CallMedia = 'audio' | 'video';
type CallState = 'proposing' | 'ringing' | 'connecting' | 'active' | 'ended' | 'failed';

/** What screens know of a call. Each change makes a new record. */
export interface CallSession {
  readonly id: string;
  readonly peerJid: BareJid;
  readonly direction: 'outgoing' | 'incoming';
  /** What the caller offers. */
  readonly media: readonly CallMedia[];
  /** "failed" stays until the user closes it, or the next call begins. */
  readonly state: CallState;
  readonly startedAt: number;
  readonly isMuted?: boolean;
  /** What this side shows. */
  readonly isCameraOn?: boolean;
  readonly isScreenOn?: boolean;
  /** Whether the other side shows something, as far as that is known. */
  readonly remoteVideo?: boolean;
  /** What the user is to do now. */
  readonly note?: string;
  /** The last problem; gone once the two are connected. */
  readonly error?: string;
  readonly iceState?: RTCIceConnectionState;
}

export type CallControllerEvent =
  | { type: 'state'; session: CallSession }
  | { type: 'ui'; minimized: boolean }
  | { type: 'local-stream' | 'remote-stream'; stream: MediaStream }
  /** What the other side sees of this one. */
  | { type: 'local-video'; track: MediaStreamTrack | null };
