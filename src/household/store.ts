import { createStore } from 'zustand';
import { randomBase36 } from '../chats/stanza';
import { INITIAL_PLAYBACK } from './playback';
import type {
  CabinChatMessage,
  ChannelPrefs,
  LinkProposal,
  LobbyEntry,
  LyricLine,
  MicState,
  PasswordInfo,
  PointerMark,
  ProposalVotes,
  QuizState,
  RoomReaction,
  RoomRole,
  RoomsChannel,
  RoomsClock,
  RoomsLink,
  RoomsParticipant,
  RoomsPersonPrefs,
  RoomsTrack,
  RoomsVoicePrefs,
  SleepTimer,
  SyncedPlayback,
} from './types';

const ID_LENGTH = 24;

/** The rooms of one household, as this window knows them. */
export interface RoomsState {
  readonly active: boolean;
  /** What is changed outlasts the page. */
  readonly persisted: boolean;
  /** The windows of this computer hear each other. */
  readonly transport: boolean;
  readonly link: RoomsLink;
  /** This window. */
  readonly selfId: string;
  /** This computer. */
  readonly deviceId: string;
  readonly displayName: string;
  readonly familyName: string;
  readonly roles: Readonly<Record<string, RoomRole>>;

  /** The built-in ones first. */
  readonly channels: readonly RoomsChannel[];
  readonly channelPrefs: ChannelPrefs;
  /** Of the cabins that have one. */
  readonly passwords: Readonly<Record<string, PasswordInfo>>;
  readonly lobby: readonly LobbyEntry[];

  /** The open cabin. What follows belongs to it. */
  readonly channelId: string | null;
  /** The user first. */
  readonly participants: readonly RoomsParticipant[];
  readonly chat: readonly CabinChatMessage[];
  readonly playback: SyncedPlayback;
  readonly queue: readonly RoomsTrack[];
  /** Tracks whose files this window has. */
  readonly available: readonly string[];
  /** null for whoever leads the player, and until the clocks have been compared. */
  readonly clock: RoomsClock | null;
  /** Somebody else leads the player and hasn't been seen for a while. */
  readonly djLost: boolean;
  readonly lyrics: Readonly<Record<string, readonly LyricLine[]>>;
  readonly quiz: QuizState | null;
  readonly sleep: SleepTimer | null;
  readonly reactions: readonly RoomReaction[];
  readonly pointers: readonly PointerMark[];
  /** The newest first. */
  readonly proposals: readonly LinkProposal[];
  readonly votes: ProposalVotes;
  /** Whose screens are watched here, and how loud they are, in per cent. */
  readonly watching: readonly string[];
  readonly screenVolume: Readonly<Record<string, number>>;

  /** Browsers allow sound after a press. */
  readonly soundUnlocked: boolean;
  readonly openMic: boolean;
  readonly mic: MicState;
  /** 0 to 1. */
  readonly micLevel: number;
  readonly deafened: boolean;
  readonly cameraOn: boolean;
  readonly screenOn: boolean;
  readonly voice: RoomsVoicePrefs;
  /** By `personKey()`. */
  readonly people: Readonly<Record<string, RoomsPersonPrefs>>;
  readonly notice: string | null;
}

export interface MediaFeed {
  readonly key: string;
  readonly peerId: string;
  readonly source: 'camera' | 'screen';
  readonly stream: MediaStream;
  readonly local: boolean;
  /** This window receives the picture. */
  readonly watching: boolean;
  readonly hasAudio: boolean;
}

export interface RoomsDevice {
  readonly id: string;
  readonly label: string;
}

type RoomsDevices = Readonly<
  Record<'audioinput' | 'audiooutput' | 'videoinput', readonly RoomsDevice[]>
>;

/** Voices and pictures of the open cabin. */
export interface RoomsMediaState {
  readonly connected: boolean;
  /** The others can be heard only after a press. */
  readonly audioBlocked: boolean;
  readonly speaking: readonly string[];
  readonly peers: Readonly<
    Record<
      string,
      { readonly micOn: boolean; readonly cameraOn: boolean; readonly screenOn: boolean }
    >
  >;
  readonly feeds: readonly MediaFeed[];
  readonly devices: RoomsDevices;
  /** Who watches the screen of somebody, by name. */
  readonly watchers: Readonly<Record<string, readonly string[]>>;
}

const BUILTIN_CHANNELS = [
  builtIn('general', 'Общий', 'voice'),
  builtIn('music', 'Музыка вместе', 'watch'),
  builtIn('cinema', 'Кино', 'watch'),
  builtIn('games', 'Игры', 'voice'),
  builtIn('family', 'Семья', 'voice'),
];

/** What ends with the stay in a cabin. */
export const EMPTY_CABIN = {
  ...{ channelId: null, participants: [], chat: [] },
  ...{ playback: INITIAL_PLAYBACK, queue: [], clock: null, djLost: false },
  ...{ lyrics: {}, quiz: null, sleep: null },
  ...{ reactions: [], pointers: [], proposals: [], votes: {} },
  ...{ watching: [], screenVolume: {} },
} satisfies Partial<RoomsState>;

export const roomsStore = createStore<RoomsState>()(() => ({
  ...EMPTY_CABIN,
  ...{ active: false, persisted: false, transport: false },
  link: { mode: 'local', status: 'off', detail: null, server: null },
  selfId: newRoomsId(),
  deviceId: '',
  displayName: 'Гость',
  familyName: '',
  roles: {},
  channels: BUILTIN_CHANNELS,
  channelPrefs: {
    ...{ pinned: [], muted: {}, hiddenNames: [] },
    ...{ hideMuted: false, notifications: 'all' },
  },
  passwords: {},
  lobby: [],
  available: [],
  ...{ soundUnlocked: false, openMic: false, mic: 'off', micLevel: 0, deafened: false },
  ...{ cameraOn: false, screenOn: false },
  voice: {
    ...{ inputId: '', outputId: '', cameraId: '' },
    ...{ noiseSuppression: true, echoCancellation: true, autoGainControl: true },
    ...{ joinSounds: true, duckMusic: true },
  },
  people: {},
  notice: null,
}));

export const roomsMediaStore = createStore<RoomsMediaState>()(() => ({
  ...{ connected: false, audioBlocked: false, speaking: [], peers: {}, feeds: [] },
  devices: { audioinput: [], audiooutput: [], videoinput: [] },
  watchers: {},
}));

export function clearNotice(): void {
  roomsStore.setState({ notice: null });
}

export function newRoomsId(): string {
  return randomBase36(ID_LENGTH);
}

function builtIn(id: string, name: string, kind: RoomsChannel['kind']): RoomsChannel {
  return { id, name, kind, status: '', limit: 0, quality: '720p', custom: false };
}
