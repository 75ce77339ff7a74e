import { bareJid } from '../common/jid';
import { isRecord } from '../common/record';
import type { MediaKind } from './types';

export const MESSAGE_RECOVERY_PREFIX = 'urn:orvanta:message-recovery:1\n';

const MAX_TEXT = 262_144;
const MAX_BODY = 65_536;
const MEDIA_KINDS: readonly string[] = [
  'text',
  'image',
  'video',
  'audio',
  'file',
  'sticker',
  'videonote',
] satisfies MediaKind[];
// biome-ignore lint/suspicious/noControlCharactersInRegex: no id holds one.
const MESSAGE_ID = /^[^\s\u0000-\u001f\u007f-\u009f]{1,256}$/;

/** Asks for a message that did not open. */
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

/** Reads what one client asks of another about a lost message; null for anything else. */
export function readRecoveryContent(text: string): RecoveryRequest | RecoveryReplacement | null {
  if (!text.startsWith(MESSAGE_RECOVERY_PREFIX) || !fits(text, MAX_TEXT)) return null;
  try {
    const content: unknown = JSON.parse(text.slice(MESSAGE_RECOVERY_PREFIX.length));
    return isRequest(content) || isReplacement(content) ? content : null;
  } catch {
    return null;
  }
}

/** Fails on a content that the other side would not take. */
export function encodeRecoveryContent(content: RecoveryRequest | RecoveryReplacement): string {
  const text = MESSAGE_RECOVERY_PREFIX + JSON.stringify(content);
  if (!readRecoveryContent(text)) throw new Error('OMEMO_RECOVERY_INVALID_CONTENT');
  return text;
}

function isRequest(value: unknown): value is RecoveryRequest {
  return hasOnly(value, ['type', 'messageId']) && value.type === 'request' && isId(value.messageId);
}

function isReplacement(value: unknown): value is RecoveryReplacement {
  return (
    hasOnly(value, ['type', 'messageId', 'body', 'media', 'reply']) &&
    value.type === 'replacement' &&
    isId(value.messageId) &&
    value.body !== '' &&
    fits(value.body, MAX_BODY) &&
    (value.media === undefined || isMedia(value.media)) &&
    (value.reply === undefined || isReply(value.reply))
  );
}

function isMedia(value: unknown): boolean {
  return (
    hasOnly(value, ['name', 'mime', 'kind']) &&
    fits(value.name, 1024) &&
    fits(value.mime, 255) &&
    MEDIA_KINDS.includes(String(value.kind))
  );
}

function isReply(value: unknown): boolean {
  return (
    hasOnly(value, ['id', 'body', 'from']) &&
    isId(value.id) &&
    fits(value.body, 4096) &&
    fits(value.from, 3071) &&
    /^[^\s@/]+@[^\s@/]+$/.test(value.from) &&
    bareJid(value.from) === value.from
  );
}

function hasOnly(value: unknown, keys: readonly string[]): value is Record<string, unknown> {
  return isRecord(value) && Object.keys(value).every((key) => keys.includes(key));
}

function isId(value: unknown): boolean {
  return typeof value === 'string' && MESSAGE_ID.test(value);
}

/** Counted both as characters and as bytes. */
function fits(value: unknown, limit: number): value is string {
  return (
    typeof value === 'string' &&
    value.length <= limit &&
    new TextEncoder().encode(value).length <= limit
  );
}
