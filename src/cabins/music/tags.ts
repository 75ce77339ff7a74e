import { harmlessType } from '../../platform/blob-type';

/** What a music file says of itself. */
export interface AudioTags {
  title?: string;
  artist?: string;
  album?: string;
  cover?: Blob;
}

interface Frame {
  id: string;
  data: Uint8Array<ArrayBuffer>;
}

const TEXTS = { TIT2: 'title', TPE1: 'artist', TALB: 'album' } as const;
const HEADER = 10;
/** Compressed, encrypted or otherwise written: by version. */
const UNREADABLE = { 3: 0xc0, 4: 0x0e } as const;
/** No file says more of itself, and reading millions of frames would stop the window. */
const MOST_FRAMES = 1000;
const LONGEST_TEXT_BYTES = 2000;
const OLD_TAG_BYTES = 128;
const OLD_FIELDS = { title: 3, artist: 33, album: 63 } as const;
const OLD_FIELD_BYTES = 30;

/** Such a word has no letter that all alphabets share, so it isn't written in Latin ones. */
const FOREIGN_WORD = /(?<![a-zÀ-ÿ])[¨¸À-ÿ]{2,}(?![a-zÀ-ÿ])/i;

const EXTENSION = /\.[a-z\d]{2,5}$/i;
const ARTIST_AND_TITLE = /^(.+?)\s+[-–—]\s+(.+)$/;

/** A broken or foreign tag gives less, and never fails. */
export function readAudioTags(bytes: Uint8Array<ArrayBuffer>): AudioTags {
  const tags = readFrames(bytes);
  const isEnough = tags.title || tags.artist || tags.cover;
  return (isEnough ? null : readOldTag(bytes)) ?? tags;
}

/** The same without reading the sound, which may be long. */
export async function readFileTags(file: Blob): Promise<AudioTags> {
  const ends = [file.slice(0, await tagLength(file)), file.slice(-OLD_TAG_BYTES)];
  return readAudioTags(new Uint8Array(await new Blob(ends).arrayBuffer()));
}

/** How many bytes stand before the sound; 0 for a file that begins otherwise. */
export async function tagLength(file: Blob): Promise<number> {
  const head = new Uint8Array(await file.slice(0, HEADER).arrayBuffer());
  return latin(head.subarray(0, 3)) === 'ID3' ? HEADER + synchsafeAt(head, 6) : 0;
}

export function titleFromFileName(name: string): { artist: string; title: string } {
  const plain = name.replace(EXTENSION, '').replace(/_+/g, ' ').trim();
  const [, artist = '', title = plain || name] = ARTIST_AND_TITLE.exec(plain) ?? [];
  return { artist: artist.trim(), title: title.trim() };
}

function readFrames(bytes: Uint8Array<ArrayBuffer>): AudioTags {
  const tags: AudioTags = {};
  for (const { id, data } of framesIn(bytes)) {
    const field = TEXTS[id as keyof typeof TEXTS];
    const text = field && decodeText(data[0] ?? 0, data.subarray(1, LONGEST_TEXT_BYTES + 1));
    if (text) tags[field] = text;
    else if (id === 'APIC' && !tags.cover) tags.cover = readCover(data);
  }
  return tags;
}

function* framesIn(bytes: Uint8Array<ArrayBuffer>): Generator<Frame> {
  const version = bytes[3];
  const flags = bytes[5] ?? 0;
  const isReadable = latin(bytes.subarray(0, 3)) === 'ID3' && (version === 3 || version === 4);
  if (!isReadable || flags & 0x80) return;
  const sizeAt = version === 4 ? synchsafeAt : plainAt;
  const end = Math.min(bytes.length, HEADER + synchsafeAt(bytes, 6));
  let at = HEADER;
  if (flags & 0x40) at += sizeAt(bytes, at) + (version === 3 ? 4 : 0);
  for (let count = 0; count < MOST_FRAMES && end - at >= HEADER; count++) {
    const id = latin(bytes.subarray(at, at + 4));
    const size = sizeAt(bytes, at + 4);
    const start = at + HEADER;
    if (!/^[A-Z\d]{4}$/.test(id) || size <= 0 || start + size > end) return;
    const isPlain = ((bytes[at + 9] ?? 0) & UNREADABLE[version]) === 0;
    if (isPlain) yield { id, data: bytes.subarray(start, start + size) };
    at = start + size;
  }
}

function readCover(data: Uint8Array<ArrayBuffer>): Blob | undefined {
  const typeEnd = data.indexOf(0, 1);
  if (typeEnd < 0) return undefined;
  const type = latin(data.subarray(1, typeEnd)) || 'image/jpeg';
  const isWide = data[0] === 1 || data[0] === 2;
  // After the kind of the picture comes its description, and then the picture.
  let at = typeEnd + 2;
  while (at < data.length && !(data[at] === 0 && (!isWide || data[at + 1] === 0))) {
    at += isWide ? 2 : 1;
  }
  const picture = data.subarray(at + (isWide ? 2 : 1));
  if (picture.length === 0) return undefined;
  const mime = type.includes('/') ? type : `image/${type}`;
  return new Blob([picture], { type: harmlessType(mime) });
}

function readOldTag(bytes: Uint8Array<ArrayBuffer>): AudioTags | null {
  const block = bytes.subarray(-OLD_TAG_BYTES);
  if (block.length < OLD_TAG_BYTES || latin(block.subarray(0, 3)) !== 'TAG') return null;
  const fields = Object.entries(OLD_FIELDS).flatMap(([field, at]) => {
    const [text = ''] = decodeOldText(block.subarray(at, at + OLD_FIELD_BYTES)).split('\0');
    return text.trim() ? [[field, text.trim()]] : [];
  });
  return Object.fromEntries(fields);
}

function decodeText(encoding: number, data: Uint8Array<ArrayBuffer>): string {
  if (encoding === 0) return decodeOldText(data).replace(/\0+$/, '').trim();
  const isBigEndian = encoding === 2 || (data[0] === 0xfe && data[1] === 0xff);
  const wide = isBigEndian ? 'utf-16be' : 'utf-16le';
  return new TextDecoder(encoding === 3 ? 'utf-8' : wide).decode(data).replace(/\0+$/, '').trim();
}

/** Many programs call it Latin whatever they write, and Russian songs are full of that. */
function decodeOldText(data: Uint8Array<ArrayBuffer>): string {
  const text = latin(data);
  if (!/[^\0-\x7f]/.test(text)) return text;
  try {
    // An old tag may end within a letter.
    return new TextDecoder('utf-8', { fatal: true }).decode(data, { stream: true });
  } catch {
    return FOREIGN_WORD.test(text) ? new TextDecoder('windows-1251').decode(data) : text;
  }
}

const latin = (data: Uint8Array<ArrayBuffer>): string =>
  new TextDecoder('windows-1252').decode(data);

function plainAt(bytes: Uint8Array, at: number): number {
  return bytes.length >= at + 4 ? new DataView(bytes.buffer, bytes.byteOffset).getUint32(at) : 0;
}

/** Seven bits of each byte. */
function synchsafeAt(bytes: Uint8Array, at: number): number {
  return bytes.subarray(at, at + 4).reduce((sum, byte) => sum * 128 + (byte & 0x7f), 0);
}
