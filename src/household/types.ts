export type ChannelKind = 'voice' | 'watch';
export type CameraQuality = '720p' | '360p';

/** A cabin of the household. */
export interface RoomsChannel {
  readonly id: string;
  readonly name: string;
  readonly kind: ChannelKind;
  /** What stands under its name. */
  readonly status: string;
  /** The most people; 0 for no limit. */
  readonly limit: number;
  readonly quality: CameraQuality;
  /** Made by the household, not built in. */
  readonly custom: boolean;
}

/** What this device wants of the cabins. */
export interface ChannelPrefs {
  /** The last pinned first. */
  readonly pinned: readonly string[];
  /** Until when, by this device's clock; 0 until it is turned on again. */
  readonly muted: Readonly<Record<string, number>>;
  /** Cabins that show a number in place of the names. */
  readonly hiddenNames: readonly string[];
  readonly hideMuted: boolean;
  readonly notifications: 'all' | 'mentions' | 'none';
}

/** A voice server and the household's name there. */
export interface RoomsServer {
  readonly url: string;
  readonly space: string;
}

export interface RoomsLink {
  readonly mode: 'local' | 'livekit';
  readonly status: 'off' | 'connected';
  readonly detail: string | null;
  readonly server: RoomsServer | null;
}

export type RoomRole = 'owner' | 'adult' | 'child' | 'guest';

/** Somebody in the open cabin. Each window is one of them; those of one computer share the device. */
export interface RoomsParticipant {
  readonly peerId: string;
  readonly deviceId: string;
  readonly name: string;
  readonly onAir: boolean;
  readonly screen: boolean;
  readonly deafened: boolean;
  readonly lastSeen: number;
  readonly self: boolean;
}

/** Somebody of the household, in whichever cabin. */
export interface LobbyEntry {
  readonly peerId: string;
  readonly deviceId: string;
  readonly name: string;
  readonly channelId: string | null;
  readonly lastSeen: number;
  /** What plays there. */
  readonly playing: string | null;
}

/** How the user wants to hear and see somebody. */
export interface RoomsPersonPrefs {
  /** In per cent, up to 200. */
  readonly volume: number;
  readonly muted: boolean;
  readonly videoOff: boolean;
  readonly nickname: string;
  readonly note: string;
}

export interface RoomsVoicePrefs {
  /** Empty for the system's own choice, like the two below. */
  readonly inputId: string;
  readonly outputId: string;
  readonly cameraId: string;
  readonly noiseSuppression: boolean;
  readonly echoCancellation: boolean;
  readonly autoGainControl: boolean;
  readonly joinSounds: boolean;
  readonly duckMusic: boolean;
}

/** `off` while nothing records. */
export type MicState = 'off' | 'idle' | 'talking';

export interface RoomsTrack {
  readonly id: string;
  readonly name: string;
  /** 0 while nobody knows. */
  readonly durationMs: number;
  readonly size: number;
  readonly addedBy: string;
  readonly kind: 'audio' | 'video';
}

/** The shared player. All times are by the clock of whoever leads it. */
export interface SyncedPlayback {
  /** Each change raises it. */
  readonly rev: number;
  readonly djId: string | null;
  readonly trackId: string | null;
  /** When the track is at `positionMs`, or when it was paused. */
  readonly t0: number;
  readonly positionMs: number;
  readonly paused: boolean;
  /** How long all had to get ready for the last start. */
  readonly delayMs: number;
}

/** How far the clock of whoever leads is ahead, and how long the question took. */
export interface RoomsClock {
  readonly offset: number;
  readonly rtt: number;
}

export interface LyricLine {
  readonly atMs: number;
  readonly text: string;
}

export interface SleepTimer {
  readonly at: number;
  /** So long before the end the music begins to fade. */
  readonly fadeMs: number;
}

export interface QuizRound {
  readonly id: string;
  readonly trackId: string;
  readonly startsAt: number;
  readonly endsAt: number;
}

export interface QuizPress {
  readonly peerId: string;
  readonly name: string;
  readonly at: number;
}

export interface QuizState {
  readonly round: QuizRound;
  /** This window has pressed. */
  readonly pressed: boolean;
  /** What whoever leads the player has heard of. */
  readonly presses: readonly QuizPress[];
  /** null while the round is open. */
  readonly result: { readonly winner: string | null; readonly title: string } | null;
}

export interface CabinChatMessage {
  readonly id: string;
  readonly from: string;
  readonly deviceId: string;
  readonly name: string;
  readonly text: string;
  readonly at: number;
  readonly replyTo: string | null;
}

export interface RoomReaction {
  readonly id: string;
  readonly emoji: string;
  readonly name: string;
  readonly at: number;
}

/** What a link of a music, video or stream service leads to. */
export interface SharedItem {
  readonly kind: 'music' | 'video' | 'stream';
  readonly url: string;
  readonly itemId: string | null;
}

export interface LinkProposal extends SharedItem {
  readonly id: string;
  readonly fromName: string;
  readonly at: number;
}

/** The voters of each proposal, in the order of their votes. */
export type ProposalVotes = Readonly<Record<string, readonly string[]>>;

/** A mark on the screen that `owner` shows; x and y are shares of the picture. */
export interface PointerMark {
  readonly id: string;
  readonly owner: string;
  readonly x: number;
  readonly y: number;
  readonly name: string;
  readonly at: number;
}

export interface PasswordInfo {
  readonly expiresAt: number;
  readonly setBy: string;
}
