import { create } from 'zustand';
import type { BareJid } from '../common/jid';
import { type LinkKind, ownLinkKind } from './desk-id';

/**
 * "seek": a number is looked for. "out": it rings over there. "in": it rings here. "pin": a PIN is
 * checked, on either side. "up": the two are connected. "ask": the connection was lost for good, and
 * the user may want another one.
 */
export type LinkPhase = 'idle' | 'seek' | 'out' | 'in' | 'pin' | 'up' | 'ask';

/** What this device does in a session: shows its screen, watches another one, or neither. */
export type LinkRole = 'host' | 'watch' | 'files';

/** The one session of this device, as screens show it. Each change makes a new record. */
export interface LinkSession {
  readonly phase: LinkPhase;
  /** Nobody while a number is looked for. */
  readonly peer: BareJid | null;
  readonly peerKind: LinkKind | null;
  /** This device has begun it. */
  readonly caller: boolean;
  /** What is going on, or why it has ended. */
  readonly note: string;
  /** The connection is gone, and a new path is looked for. */
  readonly lost: boolean;
}

export interface DeskChatLine {
  readonly from: 'me' | 'peer';
  readonly text: string;
  readonly at: number;
}

export interface Monitor {
  readonly id: string;
  readonly name: string;
}

/** A file on its way to the other side, or from there. */
export interface DeskFile {
  readonly id: string;
  readonly name: string;
  readonly isOwn: boolean;
  readonly percent: number;
  /** What has come of it; '' while it is on its way. */
  readonly note: string;
  /** Sends no more of it. */
  readonly stop?: () => void;
}

export interface DeskNews {
  readonly id: number;
  readonly text: string;
}

/** How the picture gives way on a slow line. */
export const DESK_QUALITIES = ['auto', 'sharp', 'fast'] as const;
export type DeskQuality = (typeof DESK_QUALITIES)[number];

/** What travels between the two devices. */
export interface DeskState {
  readonly open: boolean;
  readonly note: string;
  /** Of the computer that is seen. */
  readonly monitors: readonly Monitor[];
  /** The one that it shows; '' before it shows any. */
  readonly watching: string;
  readonly picture: MediaStreamTrack | null;
  readonly quality: DeskQuality;
  /** Whether the other side moves its pointer and keys. "waiting": it may, but can't yet, or not just now. */
  readonly control: 'off' | 'waiting' | 'on';
  /** The newest last. */
  readonly files: readonly DeskFile[];
  /** The last thing that the user has to hear at once, in the session's own window. */
  readonly news: DeskNews | null;
  readonly chat: readonly DeskChatLine[];
  /** The other side hears the user. */
  readonly micOn: boolean;
  /** The two could talk. */
  readonly voiceReady: boolean;
}

export const NO_SESSION: LinkSession = {
  phase: 'idle',
  peer: null,
  peerKind: null,
  caller: false,
  note: '',
  lost: false,
};

export const NO_DESK: DeskState = {
  open: false,
  note: '',
  monitors: [],
  watching: '',
  picture: null,
  quality: 'auto',
  control: 'off',
  files: [],
  news: null,
  chat: [],
  micOn: false,
  voiceReady: false,
};

export const useLinkSession = create<LinkSession>()(() => NO_SESSION);
export const useDeskState = create<DeskState>()(() => NO_DESK);

export function tellAtDesk(text: string): void {
  useDeskState.setState(({ news }) => ({ news: { id: (news?.id ?? 0) + 1, text } }));
}

/** Only computers show themselves; of two of them the one that was called. */
export function linkRole({ peerKind, caller }: LinkSession): LinkRole {
  const isOther = peerKind === 'windows';
  if (ownLinkKind() === 'windows') return isOther && caller ? 'watch' : 'host';
  return isOther ? 'watch' : 'files';
}

/** Somebody works on this computer, so that whatever is pressed here may be pressed by them. */
export function useIsControlled(): boolean {
  const isHost = useLinkSession((session) => linkRole(session) === 'host');
  return useDeskState((desk) => desk.control !== 'off') && isHost;
}

/**
 * What lies over all screens: the plaque where somebody visits this computer, a window of its own
 * elsewhere, and "request" where the user is to answer.
 */
export function linkSessionView(session: LinkSession): 'plaque' | 'window' | 'request' | null {
  const { phase, caller } = session;
  if (phase === 'in') return 'request';
  if (linkRole(session) === 'host') return phase === 'up' ? 'plaque' : null;
  const isCalling = caller && (phase === 'out' || phase === 'pin');
  return isCalling || phase === 'up' || phase === 'ask' ? 'window' : null;
}
