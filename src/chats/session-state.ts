import type { BareJid } from '../common/jid';
import type { ConnState, Contact, MessageMap } from './types';

/** The facts that every screen reads. Each action replaces what it changes and leaves the rest. */
export interface SessionState {
  /** Whose chats these are, online or not. */
  jid: BareJid | null;
  conn: ConnState;
  /** The last error text for the user. */
  error: string | null;
  contacts: readonly Contact[];
  /** People who ask to see this account's presence, the oldest request first. */
  subRequests: readonly BareJid[];
  /** The open chat. */
  activeJid: BareJid | null;
  messages: MessageMap;
  /** From when on the lists lack nothing; Infinity while they are being loaded. */
  pastSince: number;
  /** Percent of the running upload. */
  uploadProgress: number | null;
  /** Chats whose archive page is on its way, by bare JID. */
  mamLoading: Readonly<Record<string, boolean>>;
}

/** What the groups of actions get of the store. */
export interface SessionAccess {
  get(): SessionState;
  /** Replaces the fields in one step; fields that are the same already cause no notice. */
  change(fields: Partial<SessionState>): void;
}

/** The store before the first login and after a reset. */
export const INITIAL_SESSION_STATE: SessionState = {
  jid: null,
  conn: 'idle',
  error: null,
  contacts: [],
  subRequests: [],
  activeJid: null,
  messages: {},
  pastSince: 0,
  uploadProgress: null,
  mamLoading: {},
};
