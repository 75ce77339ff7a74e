import type { XmlElement } from '../chats/stanza';
import type { ChatMessage, MediaKind, MessageLock } from '../chats/types';
import type { EncryptFailReason } from '../omemo/encrypt-refusal';

export interface RecoveryRequest {
  type: 'request';
  messageId: string;
}

/** The content of a message that did not open, sent again by its author. */
export interface RecoveryReplacement {
  type: 'replacement';
  messageId: string;
  body: string;
  media?: { name: string; mime: string; kind: MediaKind };
  reply?: { id: string; body: string; from: string };
}

/** What messages ask of encryption. */
export interface Encryption {
  canEncrypt(): boolean;
  /** null while this device has no keys to open anything with. */
  getDeviceId(): number | null;
  /** The children that carry the sealed text, or null when encryption refuses or fails. */
  encryptMessage(
    peer: string,
    plaintext: string,
    options?: { members?: readonly string[]; messageId?: string },
  ): Promise<XmlElement[] | null>;
  /** Why the last message was not encrypted, in words for the user. */
  getLastEncryptError(): string | null;
  getLastEncryptReason(): EncryptFailReason | null;
  /** The text, "" for a message that only carried keys, or null when nothing could be opened. */
  decryptMessage(
    stanza: XmlElement,
    options: { historyReplay: boolean; stamp?: number },
  ): Promise<string | null>;
  getDecryptFailHint(jid: string): string | null;
  /** What a message waits for that didn't open, where that is known. */
  getDecryptLock(stanza: XmlElement): MessageLock | undefined;
  /** Whether the message failed because it had been opened before; asking clears it. */
  consumeDecryptWasSpent(stanza: XmlElement): boolean;
  /** The members of a room have been read. */
  noteRoomMembers(room: string, members: readonly string[]): Promise<void>;
  /** Somebody has come into a room, perhaps with a new device. */
  noteRoomArrival(room: string, person: string): void;
  /** Rebuilds the session with a peer when that may help. Missing where nothing can. */
  maybeAutoRepair?(peer: string): Promise<unknown>;
  /** Seals a child element for a person or for all members of a room; fails with a text to show. */
  sealControl(
    kind: 'reactions',
    to: string,
    type: 'chat' | 'groupchat',
    child: XmlElement,
  ): Promise<XmlElement[]>;
  /** True only for the very element that came out of a seal. */
  isAuthenticatedControl(message: XmlElement): boolean;
}

/** What the parser asks about messages that are sent again. */
export interface MessageRecovery {
  readRecoveryContent(text: string): RecoveryRequest | RecoveryReplacement | null;
  handleRecoveryRequest(peer: string, content: RecoveryRequest): Promise<boolean>;
  acceptRecoveryReplacement(peer: string, content: RecoveryReplacement): Promise<boolean>;
  waitForMessageRecoveryHistory(): Promise<boolean>;
  hasMessageRecoveryAuthorization(
    account: string,
    peer: string,
    messageId: string,
    messages: readonly ChatMessage[],
  ): boolean;
  getMessageRecoveryState(message: ChatMessage): 'idle' | 'waiting' | 'failed' | 'expired';
  /** Asks the sender to send a message again that did not open. Never fails. */
  requestMessageRecovery(peer: string, messageId: string): Promise<boolean>;
}

export interface MessagingNeighbours {
  encryption: Encryption;
  recovery: MessageRecovery;
  /** Takes in an invitation to a room; fails when it could not be kept. */
  handleEncryptedRoomInvite(
    text: string,
    from: string,
    to: string,
    historyReplay: boolean,
  ): Promise<void>;
  /** Whether something hides the focused window, as a phone's lock screen does. */
  appCovered(): Promise<boolean>;
  /** What the own presence in a room says about its call. */
  callPresenceChildren(room: string): XmlElement[];
  /** Reads what an occupant's presence says about the call. */
  noteCallPresence(presence: XmlElement): void;
}

const provided: MessagingNeighbours = {
  // Without encryption nothing opens and nothing leaves.
  encryption: {
    canEncrypt: () => false,
    getDeviceId: () => null,
    encryptMessage: async () => null,
    getLastEncryptError: () => null,
    getLastEncryptReason: () => null,
    decryptMessage: async () => null,
    getDecryptFailHint: () => null,
    getDecryptLock: () => undefined,
    consumeDecryptWasSpent: () => false,
    noteRoomMembers: async () => {},
    noteRoomArrival: () => {},
    sealControl: async () => {
      throw new Error('Не удалось защитить действие');
    },
    isAuthenticatedControl: () => false,
  },
  recovery: {
    readRecoveryContent: () => null,
    handleRecoveryRequest: async () => false,
    acceptRecoveryReplacement: async () => false,
    waitForMessageRecoveryHistory: async () => false,
    hasMessageRecoveryAuthorization: () => false,
    getMessageRecoveryState: () => 'idle',
    requestMessageRecovery: async () => false,
  },
  handleEncryptedRoomInvite: async () => {},
  appCovered: async () => false,
  callPresenceChildren: () => [],
  noteCallPresence: () => {},
};

/** The features around messages; `src/app` hands them over at start. */
export const neighbours: Readonly<MessagingNeighbours> = provided;

export function provideMessagingNeighbours(parts: Partial<MessagingNeighbours>): void {
  Object.assign(provided, parts);
}
