import { MESSAGE_ACTION_PREFIX } from '../../chats/hidden-bodies';
import { isRecord } from '../../common/record';

/**
 * Encrypted texts that clients write for each other. The first line names the payload, the rest is
 * its JSON. Other devices read what stands here, so neither keys nor their order may change.
 */

const MEDIA_PREFIX = 'urn:orvanta:media:1\n';

const MEDIA_MAX_LENGTH = 32_768;
const NAME_MAX_LENGTH = 4096;
const MIME_MAX_LENGTH = 256;
const KIND_MAX_LENGTH = 32;
const ACTION_MAX_LENGTH = 131_072;
const TARGET_MAX_LENGTH = 512;

/** A file: its encrypted download and what it shows. */
export interface MediaDescriptor {
  /** The aesgcm link. */
  body: string;
  name: string;
  mime: string;
  kind: string;
  /** In bytes. Older clients don't say it. */
  size?: number;
}

/** Changes a message that was sent before. */
export type MessageAction =
  | { v: 1; kind: 'edit'; targetId: string; body: string }
  | { v: 1; kind: 'retract'; targetId: string };

/** All that one person gives a message, which replaces what they gave it before. */
interface Reaction {
  kind: 'react';
  targetId: string;
  /** What the room calls the message: its sender may have told others something else by that id. */
  idInRoom?: string;
  /** The edit that its author had before them, "" where there was none. Not all clients tell. */
  seenEdit?: string;
  /** Empty when all reactions are withdrawn. */
  emojis: readonly string[];
}

/** What somebody does to a message that was there before. */
export type MessageChange = MessageAction | Reaction;

export function encodeMediaDescriptor({ body, name, mime, kind, size }: MediaDescriptor): string {
  return MEDIA_PREFIX + JSON.stringify({ body, name, mime, kind, size });
}

/** null for any other text; fails on a descriptor that can't be used. */
export function parseMediaDescriptor(text: string): MediaDescriptor | null {
  if (!text.startsWith(MEDIA_PREFIX)) return null;
  if (text.length > MEDIA_MAX_LENGTH) throw new Error('Encrypted media descriptor is too large');
  const record: unknown = JSON.parse(text.slice(MEDIA_PREFIX.length));
  if (
    isRecord(record) &&
    isText(record.body, MEDIA_MAX_LENGTH) &&
    record.body.startsWith('aesgcm://') &&
    isText(record.name, NAME_MAX_LENGTH) &&
    isText(record.mime, MIME_MAX_LENGTH) &&
    isText(record.kind, KIND_MAX_LENGTH)
  ) {
    const { body, name, mime, kind, size } = record;
    return { body, name, mime, kind, size: isSize(size) ? size : undefined };
  }
  throw new Error('Invalid encrypted media descriptor');
}

/** Fails on an action that no other device would take. */
export function encodeMessageAction(action: MessageAction): string {
  const { v, kind, targetId } = action;
  const record = kind === 'edit' ? { v, kind, targetId, body: action.body } : { v, kind, targetId };
  const text = MESSAGE_ACTION_PREFIX + JSON.stringify(record);
  parseMessageAction(text);
  return text;
}

/** null for any other text; fails on an action that can't be used. */
export function parseMessageAction(text: string): MessageAction | null {
  if (!text.startsWith(MESSAGE_ACTION_PREFIX)) return null;
  if (text.length > ACTION_MAX_LENGTH) throw new Error('Message action is too large');
  const record: unknown = JSON.parse(text.slice(MESSAGE_ACTION_PREFIX.length));
  if (isRecord(record) && record.v === 1 && isText(record.targetId, TARGET_MAX_LENGTH)) {
    const { v, kind, targetId, body } = record;
    const keys = Object.keys(record).length;
    if (targetId && kind === 'retract' && keys === 3) return { v, kind, targetId };
    if (
      targetId &&
      kind === 'edit' &&
      keys === 4 &&
      isText(body, ACTION_MAX_LENGTH) &&
      body.trim()
    ) {
      return { v, kind, targetId, body };
    }
  }
  throw new Error('Invalid message action');
}

function isSize(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}

function isText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength;
}
