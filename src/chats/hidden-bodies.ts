import { isRecord } from '../common/record';
import { MESSAGE_RECOVERY_PREFIX, readRecoveryContent } from './recovery-content';
import type { ChatMessage, StanzaIdRef } from './types';

export const MESSAGE_ACTION_PREFIX = 'urn:orvanta:message-action:1\n';
export const ROOM_INVITE_PREFIX = 'urn:orvanta:room-invite:1\n';
/** How the id of a message begins in which an invitation into a cabin is sealed. */
export const ROOM_INVITE_ID_PREFIX = 'rinv';

const HIDDEN_BODY_PREFIXES = [
  MESSAGE_RECOVERY_PREFIX,
  MESSAGE_ACTION_PREFIX,
  ROOM_INVITE_PREFIX,
] as const;

/**
 * What clients seal for each other beside texts, such as the signals of a call. It is known by its
 * form alone, because a newer client may say something that this one has never heard of.
 */
const SEALED_SIGNAL_KEYS = [
  'v',
  'kind',
  'sender',
  'senderRoute',
  'recipient',
  'to',
  'type',
  'issuedAt',
  'nonce',
  'child',
];

const MAX_RECORD_LENGTH = 262_144;
const RECOVERY_ID = /^om(rec|rep)-[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

/** What the test reads of a message; a stanza that is still being parsed offers this much. */
export interface BodyOrigin {
  id?: string;
  originId?: string;
  stanzaIds?: StanzaIdRef[];
  encrypted?: boolean;
  omemoError?: boolean;
  /** Of whoever wrote it in a room. */
  mucNick?: string;
}

/** Whether a body carries a record between clients instead of something to read. */
export function isHiddenServiceBody(body: unknown, origin: BodyOrigin = {}): boolean {
  if (typeof body !== 'string') return false;
  if (HIDDEN_BODY_PREFIXES.some((prefix) => body.startsWith(prefix))) return true;
  const recoveryKind = recoveryKindOf(origin);
  if (recoveryKind && origin.omemoError) return true;
  if (!mayBeRecord(body)) return false;
  let record: unknown;
  try {
    record = JSON.parse(body);
  } catch {
    return false;
  }
  if (isSealedSignal(record)) return true;
  return (
    recoveryKind !== null &&
    origin.encrypted === true &&
    readRecoveryContent(MESSAGE_RECOVERY_PREFIX + body)?.type === recoveryKind
  );
}

export function isHiddenMessage(message: ChatMessage): boolean {
  return isHiddenServiceBody(message.body, message);
}

/** The list without hidden messages: the list itself when there are none. */
export function withoutHiddenMessages<T extends readonly ChatMessage[]>(messages: T): T {
  return messages.every(isShown) ? messages : (messages.filter(isShown) as unknown as T);
}

/** Every new message has the whole chat looked through, so that each is read only once. */
const shown = new WeakSet<ChatMessage>();

function isShown(message: ChatMessage): boolean {
  if (shown.has(message)) return true;
  if (isHiddenMessage(message)) return false;
  shown.add(message);
  return true;
}

/** The message asks for, or is, a message sent again after it could not be decrypted. */
export function hasRecoveryStanzaId(origin: BodyOrigin): boolean {
  return recoveryKindOf(origin) !== null;
}

function recoveryKindOf(origin: BodyOrigin): 'request' | 'replacement' | null {
  const { id, originId, stanzaIds = [], mucNick } = origin;
  // In a room nothing is sent again. With such an id some could be left out there, and not know it.
  if (mucNick !== undefined) return null;
  const kind = recoveryKindOfId(id) ?? recoveryKindOfId(originId);
  return kind ?? stanzaIds.map((ref) => recoveryKindOfId(ref.id)).find(Boolean) ?? null;
}

function recoveryKindOfId(id = ''): 'request' | 'replacement' | null {
  // A whole history is looked through like this, and hardly any id begins so.
  if (!/^om/i.test(id)) return null;
  const [, kind] = RECOVERY_ID.exec(id) ?? [];
  return kind ? (kind.toLowerCase() === 'rec' ? 'request' : 'replacement') : null;
}

function isSealedSignal(record: unknown): boolean {
  return (
    isRecord(record) &&
    Object.keys(record).length === SEALED_SIGNAL_KEYS.length &&
    SEALED_SIGNAL_KEYS.every((key) => Object.hasOwn(record, key))
  );
}

/** Most bodies are plain text, and reading those as JSON would only cost time. */
function mayBeRecord(body: string): boolean {
  return (
    body.length <= MAX_RECORD_LENGTH &&
    /^\s*\{/.test(body) &&
    new TextEncoder().encode(body).length <= MAX_RECORD_LENGTH
  );
}
