import { sanitizeSaveFileName } from '../../common/file-name';
import { linkVirtualKey } from '../../common/link-keys';
import { isRecord, ownValue } from '../../common/record';
import { cutText, oneLine } from '../../common/text';
import { parseJson } from '../../platform/stored-text';
import { DESK_QUALITIES, type DeskQuality, type Monitor } from '../state';
import type { InputMessage } from './input';

/** Of a whole message as it travels. */
const MAX_LENGTH = 20_000;
export const MAX_CHAT_LENGTH = 2_000;
export const MAX_FILE_BYTES = 100 * 1024 * 1024;
/** Of all files that arrive, or wait until the user has said where to keep them. */
export const MAX_ARRIVING_BYTES = 512 * 1024 * 1024;
/** The user is asked about each. */
export const MOST_FILES = 100;
/** The last one of a file is shorter. */
export const CHUNK_BYTES = 9_000;
const MOST_CHUNKS = 12_000;
const MAX_TEXT_LENGTH = 16_000;
const MAX_NAME_LENGTH = 40;
export const MOST_MONITORS = 8;
const SCREEN_ID = /^screen:[\w:.-]{1,190}$/;
const FILE_ID = /^[a-z0-9]{6,16}$/;
const BASE64 = /^[A-Za-z0-9+/=]+$/;
/** A line break and a tab are no control characters in a text. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is to go
const CONTROL_CHARACTERS = /[\u0000-\u0008\u000b-\u001f]/g;

/** What travels through the channel, by its kind. */
export type DeskMessage =
  | InputMessage
  /** Of the computer that is seen: what it could show, what it shows, and whether it may be moved. */
  | { t: 'mons'; items: readonly Monitor[] }
  | { t: 'watching'; id: string }
  | { t: 'arm'; on: boolean }
  /** What the other side would like of it. */
  | { t: 'watch'; id: string }
  | { t: 'quality'; q: DeskQuality }
  | { t: 'file'; id: string; name: string; size: number }
  | { t: 'chunk'; id: string; i: number; b64: string }
  | { t: 'file-end'; id: string; n: number }
  | { t: 'clip'; text: string }
  | { t: 'chat'; text: string };

type Fields = Record<string, unknown>;
type Readers = {
  [Kind in DeskMessage['t']]: (fields: Fields) => Omit<DeskMessage & { t: Kind }, 't'> | null;
};

const READERS: Readers = {
  mons({ items }) {
    const monitors = Array.isArray(items) ? items.slice(0, MOST_MONITORS).map(readMonitor) : [];
    const isWhole = monitors.length > 0 && monitors.every((monitor) => monitor !== null);
    return isWhole ? { items: monitors } : null;
  },
  watching: ({ id }) => (isScreenId(id) ? { id } : null),
  watch: ({ id }) => (isScreenId(id) ? { id } : null),
  arm: ({ on }) => (typeof on === 'boolean' ? { on } : null),
  ptr({ x, y, b }) {
    const isButton = b === 0 || b === 1 || b === 2 || b === 3 || b === 4;
    return isButton && isUnit(x) && isUnit(y) ? { x, y, b } : null;
  },
  key({ code, down }) {
    const isKey = typeof code === 'string' && linkVirtualKey(code) !== null;
    return isKey && typeof down === 'boolean' ? { code, down } : null;
  },
  quality({ q }) {
    const quality = DESK_QUALITIES.find((one) => one === q);
    return quality ? { q: quality } : null;
  },
  file({ id, name, size }) {
    if (!isFileId(id) || typeof name !== 'string' || !isCount(size, 1, MAX_FILE_BYTES)) return null;
    return { id, name: sanitizeSaveFileName(name), size };
  },
  chunk({ id, i, b64 }) {
    const isText = typeof b64 === 'string' && b64.length <= MAX_TEXT_LENGTH && BASE64.test(b64);
    return isText && isFileId(id) && isCount(i, 0, MOST_CHUNKS) ? { id, i, b64 } : null;
  },
  'file-end': ({ id, n }) => (isFileId(id) && isCount(n, 1, MOST_CHUNKS) ? { id, n } : null),
  clip({ text }) {
    const isText = typeof text === 'string' && text !== '' && text.length <= MAX_TEXT_LENGTH;
    return isText ? { text } : null;
  },
  chat(fields) {
    if (typeof fields.text !== 'string') return null;
    const text = fields.text.replace(CONTROL_CHARACTERS, '').trim();
    return text && text.length <= MAX_CHAT_LENGTH ? { text } : null;
  },
};

/** null for whatever the other side can't have meant. */
export function parseDeskMessage(data: unknown): DeskMessage | null {
  if (typeof data !== 'string' || data.length > MAX_LENGTH) return null;
  const fields = parseJson(data);
  if (!isRecord(fields) || typeof fields.t !== 'string') return null;
  const read = ownValue<(fields: Fields) => object | null>(READERS, fields.t)?.(fields);
  return read ? ({ t: fields.t, ...read } as DeskMessage) : null;
}

/** Whether a copied text can travel: line breaks and the like make it longer on the way. */
export function isClipSendable(text: string): boolean {
  const length = JSON.stringify({ t: 'clip', text } satisfies DeskMessage).length;
  // The host cuts what is longer than this, and half a text is worse than none.
  return text.length < MAX_TEXT_LENGTH && length <= MAX_LENGTH;
}

function readMonitor(value: unknown): Monitor | null {
  if (!isRecord(value) || !isScreenId(value.id)) return null;
  return { id: value.id, name: monitorName(value.name) };
}

export function monitorName(name: unknown): string {
  return (typeof name === 'string' && cutText(oneLine(name), MAX_NAME_LENGTH)) || 'Монитор';
}

function isScreenId(id: unknown): id is string {
  return typeof id === 'string' && SCREEN_ID.test(id);
}

function isFileId(id: unknown): id is string {
  return typeof id === 'string' && FILE_ID.test(id);
}

function isCount(value: unknown, least: number, most: number): value is number {
  return Number.isInteger(value) && Number(value) >= least && Number(value) <= most;
}

function isUnit(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= 1;
}
