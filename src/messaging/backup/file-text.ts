import { isRecord } from '../../common/record';
import { Failure } from '../../platform/failure';
import { BACKUP_KDF, type BackupSealedPart } from './sealed-part';

const BACKUP_FILE_HEADER = 'ruredazidar-backup:v1';
const KIND = 'orvanta-backup';

/** More than any history that the page could hold. */
const MAX_FILE_BYTES = 2 ** 30;
const SCANNED_AT_ONCE = 1 << 20;
/** Anything longer is a sealed value, which is left where it is. */
const MAX_SHORT_TEXT = 4096;
const MAX_OUTLINE = 1 << 16;
const QUOTE = 0x22;
/** Older files may lack the header. */
const BEGINNING = /^\s*(?:ruredazidar-backup:v1|\{)/;
const SEALED = /"sealed:(\d+)"/;

/** Keys and chats of one account for another device. */
export interface BackupFile {
  v: 1;
  kind: typeof KIND;
  /** Its bare JID. */
  account: string;
  exportedAt: number;
  deviceId?: number;
  /** The key store. */
  id: BackupSealedPart;
  /** The chats. */
  hist?: BackupSealedPart;
  /** The notes. */
  syn?: BackupSealedPart;
  /** Who may read each group. */
  rooms?: BackupSealedPart;
  /** What other features keep for the account, by name. */
  more?: BackupSealedPart;
}

/** In the order in which all clients write it. */
export function newBackupFile(parts: Omit<BackupFile, 'v' | 'kind' | 'exportedAt'>): BackupFile {
  const { account, deviceId, ...sealed } = parts;
  const { id, hist, syn, rooms, more } = sealed;
  const content = { id, hist, syn, rooms, more };
  return { v: 1, kind: KIND, account, exportedAt: Date.now(), deviceId, ...content };
}

export function formatBackupFile(file: BackupFile): Blob {
  const sealed: Blob[] = [];
  const outline = JSON.stringify(file, (_key, value) =>
    value instanceof Blob ? `sealed:${sealed.push(value) - 1}` : value,
  );
  // With a group in the expression, every second piece is the number of a sealed value.
  const pieces = outline.split(SEALED).flatMap((piece, at) => {
    const text = at % 2 === 1 && sealed[Number(piece)];
    return text ? ['"', text, '"'] : piece;
  });
  return new Blob([`${BACKUP_FILE_HEADER}\n`, ...pieces], { type: 'application/octet-stream' });
}

/** Reads what stands around the sealed values, which only a password opens. */
export async function parseBackupFile(file: Blob): Promise<BackupFile> {
  const start = file.slice(0, MAX_SHORT_TEXT);
  // The stick on which it lies may be gone.
  const beginning = await start.text().catch(() => Promise.reject(new Failure('backup_not_read')));
  if (file.size > MAX_FILE_BYTES || !BEGINNING.test(beginning)) {
    throw new Failure('backup_foreign_file');
  }
  const { outline, sealed } = await readOutline(file);
  const text = outline.trim();
  const json = text.startsWith(BACKUP_FILE_HEADER) ? text.slice(BACKUP_FILE_HEADER.length) : text;
  const record = parse(json);
  if (!isRecord(record) || record.v !== 1 || record.kind !== KIND || !record.id) {
    throw new Failure('backup_foreign_file');
  }
  const { account, exportedAt, deviceId, id, hist, syn, rooms, more } = record;
  if (typeof account !== 'string' || !account.trim()) throw new Failure('backup_without_account');
  return {
    v: 1,
    kind: KIND,
    account: account.trim().toLowerCase(),
    exportedAt: Number(exportedAt),
    ...(typeof deviceId === 'number' && { deviceId }),
    id: readPart(id, sealed),
    ...(hist ? { hist: readPart(hist, sealed) } : {}),
    ...(syn ? { syn: readPart(syn, sealed) } : {}),
    ...(rooms ? { rooms: readPart(rooms, sealed) } : {}),
    ...(more ? { more: readPart(more, sealed) } : {}),
  };
}

function readPart(part: unknown, sealed: readonly Blob[]): BackupSealedPart {
  if (!isRecord(part)) throw new Failure('backup_malformed');
  const { v, kdf, iter, salt, iv, ct, gzip } = part;
  if (v !== 1 || kdf !== BACKUP_KDF || !isText(salt) || !isText(iv) || !isText(ct)) {
    throw new Failure('backup_malformed');
  }
  const [, number] = SEALED.exec(`"${ct}"`) ?? [];
  const text = sealed[Number(number)] ?? new Blob([ct]);
  return { v, kdf, iter: Number(iter), salt, iv, ct: text, gzip: gzip === true };
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function parse(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return null;
  }
}

/** The file's text with a number in place of each long value, and those values. */
async function readOutline(file: Blob): Promise<{ outline: string; sealed: Blob[] }> {
  const sealed: Blob[] = [];
  let outline = '';
  let copied = 0;
  let lastQuote = -1;
  for (let start = 0; start < file.size; start += SCANNED_AT_ONCE) {
    const bytes = new Uint8Array(await file.slice(start, start + SCANNED_AT_ONCE).arrayBuffer());
    for (let at = bytes.indexOf(QUOTE); at >= 0; at = bytes.indexOf(QUOTE, at + 1)) {
      const quote = start + at;
      if (quote - copied > MAX_OUTLINE && quote - lastQuote <= MAX_SHORT_TEXT) {
        throw new Failure('backup_foreign_file');
      }
      if (quote - lastQuote > MAX_SHORT_TEXT) {
        outline += await copy(copied, lastQuote + 1);
        outline += `sealed:${sealed.push(file.slice(lastQuote + 1, quote)) - 1}`;
        copied = quote;
      }
      lastQuote = quote;
    }
  }
  outline += await copy(copied, file.size);
  return { outline, sealed };

  function copy(from: number, to: number): Promise<string> {
    if (outline.length + to - from > MAX_OUTLINE) throw new Failure('backup_foreign_file');
    return file.slice(from, to).text();
  }
}
