import type { BareJid } from '../common/jid';

/** State of the connection to the XMPP server, as the screens show it. */
export type ConnState = 'idle' | 'connecting' | 'online' | 'error' | 'reconnecting';

/** Groups and channels are both rooms; an entry without a kind is a "chat". */
export type ChatKind = 'chat' | 'group' | 'channel';

export type RosterSubscription = 'none' | 'to' | 'from' | 'both';

/** What a person is doing in a chat right now (XEP-0085). */
export type ChatState = 'active' | 'composing' | 'paused' | 'inactive' | 'gone';

export type MucAffiliation = 'owner' | 'admin' | 'member';

/** One entry of a room's affiliation list: who belongs to the room, present or not. */
export interface MucMember {
  jid: BareJid;
  nick?: string;
  affiliation: MucAffiliation;
}

/**
 * One entry of the chat list: a person, a group or a channel. Who is there at this moment stands in
 * `live-rooms`.
 */
export interface Contact {
  /** Of the peer or room. */
  jid: BareJid;
  /** Shown when the user gave no nickname: roster name, room title, else the local part. */
  name: string;
  kind?: ChatKind;
  /** Present only on entries that stand on the roster. */
  subscription?: RosterSubscription;
  /** The account has asked to see their presence, and they haven't answered. */
  isAsked?: boolean;
  /** How large their planet is, from 1 to 25. */
  profileLevel?: number;
  /** Roster groups. */
  circles?: string[];
  unread?: number;
  lastPreview?: string;
  /** Time of the newest message in milliseconds since the epoch. */
  lastTs?: number;
  chatState?: ChatState;
  chatStateAt?: number;
  /** Archive id of the oldest loaded archive message: where the next older page begins. */
  mamFirstId?: string;
  /** The archive holds nothing older. */
  mamComplete?: boolean;
  /** At least one archive page request has finished. */
  mamLoaded?: boolean;
  subject?: string;
  /** The name that the room itself goes by, if it has one. */
  mucName?: string;
  /** Own nickname in the room. */
  mucNick?: string;
  /** The kind chosen when this client created the room. */
  mucRole?: 'group' | 'channel';
  mucMembers?: MucMember[];
}

/** The id that one archive gave a message (XEP-0359). */
export interface StanzaIdRef {
  /** The archive: the own bare JID or the room. */
  by: string;
  id: string;
}

/** Delivery of an own message, from the lowest to the highest rank. */
export type ReceiptState = 'failed' | 'sending' | 'sent' | 'delivered' | 'displayed';

export type MediaKind = 'text' | 'image' | 'video' | 'audio' | 'file' | 'sticker' | 'videonote';

/** In pixels of the file. */
export interface MediaSize {
  width: number;
  height: number;
}

/** A request to the sender to send an undecryptable message again. */
export interface RecoveryRequestState {
  requestedAt: number;
  expiresAt: number;
  state: 'waiting' | 'failed';
}

/**
 * Why a message doesn't open. The user has to look at the sender's device, because it is new or shows
 * other keys; or its owner has sent that device away; or it was never sealed for this device, which the
 * sender hasn't looked at yet, or which wasn't there at all when it was written; or this device had no
 * keys at hand.
 */
export type MessageLock =
  'new_device' | 'identity_changed' | 'sent_away' | 'not_sealed' | 'earlier' | 'no_keys';

export interface ChatMessage {
  /** The sender's origin id, else the stanza's id, else one made here. */
  id: string;
  originId?: string;
  stanzaIds?: StanzaIdRef[];
  /** The peer's or the room's bare JID; the own JID (bare or full) on an own message. */
  from: string;
  /** Bare JID of the peer, the own account or the room. */
  to: string;
  /** The text shown; for a file its link; for an undecryptable message a fallback text. */
  body: string;
  /** Milliseconds since the epoch; the archive's or the delay's time where one is known. */
  ts: number;
  /** Sent by this account, from any of its devices. */
  mine: boolean;
  /** The sender's nickname in a room. */
  mucNick?: string;
  /** Bare JID of who had that nick when the message was written, as the room told it. */
  author?: string;
  fromArchive?: boolean;
  /** Only on own messages; a room message has none once it is sent. */
  receipt?: ReceiptState;
  /** Why the last attempt to send failed. */
  sendError?: string;
  /** Bare JIDs of who has read it in a room; names where the room or an older version told no more. */
  readBy?: string[];
  /** Bare JIDs of the people by emoji. Emoji are foreign text: read with `ownValue`. */
  reactions?: Record<string, string[]>;
  /** When each person last chose them, by bare JID; an older choice changes nothing. */
  reactedAt?: Record<string, number>;
  /** The edit that each had before them then, "" for none. Unknown where their client doesn't tell. */
  reactedTo?: Record<string, string | undefined>;
  /** Deleted for everyone. */
  retracted?: boolean;
  edited?: boolean;
  /** When the edit was written that it shows. */
  editedAt?: number;
  /** What reactions call that edit. */
  editId?: string;
  /** When its words came, where something that didn't open had come in their place. */
  openedAt?: number;
  encrypted?: boolean;
  /** Members of the room who can't read it, though it was said there; once it's deleted, those who still can. */
  hiddenFrom?: readonly string[];
  /** Could not be decrypted; `body` holds the fallback text. */
  omemoError?: boolean;
  /** Known for most messages that could not be decrypted. */
  lock?: MessageLock;
  /** Lower-case bare JID of the sender as the encryption proved it. */
  authenticatedSender?: string;
  /** Sent from a device of theirs that the user has refused. */
  isFromRefused?: boolean;
  recoveryRequest?: RecoveryRequestState;
  /** Missing counts as "text". */
  mediaKind?: MediaKind;
  /** An aesgcm or https link, or a local object link while an own file is on its way. */
  mediaUrl?: string;
  fileName?: string;
  mime?: string;
  /** In bytes, where the sender has told it. */
  fileSize?: number;
  /** Of a picture or film that this device has shown before, so that it keeps its place. */
  mediaSize?: MediaSize;
  replyToId?: string;
  replyToFrom?: string;
  replyToBody?: string;
  /** Makes this a line about a call, whose text stands in `body`. */
  callEvent?: 'missed' | 'no-answer';
}

/** Message lists by `conversationKey`, each in the order of `compareMessages`. */
export type MessageMap = Readonly<Record<string, readonly ChatMessage[]>>;

/** What the user and the client decided for one chat; survives a restart. */
export interface ChatPrefsEntry {
  /** Newest message time seen; only moves forward. */
  lastTs?: number;
  unread?: number;
  readUpToId?: string;
  /** Only moves forward. */
  readUpToTs?: number;
  /** Time up to which the peer has read own messages; only moves forward. */
  peerReadUpToTs?: number;
  /** Missing: rooms count as pinned, people as not pinned. */
  pinned?: boolean;
  /** When the chat was pinned, in milliseconds. */
  pinOrder?: number;
  /** -1 for ever, else muted until this time. */
  muteUntil?: number;
  nickname?: string;
  /** The background picture: a key of the picture store, or a data URL from an older version. */
  wallpaper?: string | null;
  archived?: true;
  /** Bare JIDs of those whom this device has invited to the room and not yet seen there. */
  awaited?: string[];
  /** A room that was made here as a channel; no server keeps this. */
  kind?: 'channel';
}

export interface ChatFolder {
  id: string;
  name: string;
  /** Lower-case bare JIDs. */
  jids: string[];
  order: number;
}

export type ChatFilter =
  | { type: 'all' }
  | { type: 'archive' }
  | { type: 'circle'; circle: string }
  | { type: 'folder'; folderId: string };
