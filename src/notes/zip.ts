/** Names are UTF-8. */
const FLAGS = 0x0800;
const VERSION = 20;
/** Of a Unix system. From DOS, some programs would take the names for its letters all the same. */
const MADE_BY = (3 << 8) | VERSION;
/** A plain file that its owner can change. */
const FILE_MODE = 0o100644;
const LOCAL_SIZE = 30;
const CENTRAL_SIZE = 46;
const END_SIZE = 22;
const MIN_YEAR = 1980;
const MAX_YEAR = 2107;

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, byte) => {
  let value = byte;
  for (let bit = 0; bit < 8; bit += 1) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1;
  return value;
});

interface ZipEntry {
  name: string;
  data: Uint8Array;
  /** Milliseconds since 1970; shown in the local time of whoever packs. */
  mtime: number;
}

/** An archive of entries as they are: texts this small gain little from compression. */
export function storedZip(entries: readonly ZipEntry[]): Blob {
  const files: BlobPart[] = [];
  const directory: BlobPart[] = [];
  let offset = 0;
  let directorySize = 0;
  for (const { name, data, mtime } of entries) {
    const nameBytes = new TextEncoder().encode(name);
    const crc = zipCrc32(data);
    const { time, date } = dosDateTime(mtime);
    const common = [
      ...[half(VERSION), half(FLAGS), half(0), half(time), half(date), word(crc)],
      ...[word(data.length), word(data.length), half(nameBytes.length), half(0)],
    ];
    const local = record(LOCAL_SIZE, [word(0x04034b50), ...common]);
    const central = record(CENTRAL_SIZE, [
      ...[word(0x02014b50), half(MADE_BY), ...common],
      ...[half(0), half(0), half(0), word(FILE_MODE * 2 ** 16), word(offset)],
    ]);
    files.push(local, nameBytes, data as Uint8Array<ArrayBuffer>);
    directory.push(central, nameBytes);
    offset += LOCAL_SIZE + nameBytes.length + data.length;
    directorySize += CENTRAL_SIZE + nameBytes.length;
  }
  const end = record(END_SIZE, [
    ...[word(0x06054b50), half(0), half(0), half(entries.length), half(entries.length)],
    ...[word(directorySize), word(offset), half(0)],
  ]);
  return new Blob([...files, ...directory, end], { type: 'application/zip' });
}

function zipCrc32(bytes: Uint8Array): number {
  let crc = 0xffffffff;
  for (const byte of bytes) crc = (crc >>> 8) ^ (CRC_TABLE[(crc ^ byte) & 0xff] ?? 0);
  return (crc ^ 0xffffffff) >>> 0;
}

/** The format knows the years from 1980 to 2107. */
function dosDateTime(ms: number): { time: number; date: number } {
  const moment = new Date(ms);
  const year = Math.min(MAX_YEAR, Math.max(MIN_YEAR, moment.getFullYear())) - MIN_YEAR;
  return {
    time: moment.getHours() * 2048 + moment.getMinutes() * 32 + (moment.getSeconds() >> 1),
    date: year * 512 + (moment.getMonth() + 1) * 32 + moment.getDate(),
  };
}

interface Field {
  size: 2 | 4;
  value: number;
}

const half = (value: number): Field => ({ size: 2, value });
const word = (value: number): Field => ({ size: 4, value });

function record(size: number, fields: readonly Field[]): Uint8Array<ArrayBuffer> {
  const view = new DataView(new ArrayBuffer(size));
  let at = 0;
  for (const field of fields) {
    if (field.size === 2) view.setUint16(at, field.value, true);
    else view.setUint32(at, field.value, true);
    at += field.size;
  }
  return new Uint8Array(view.buffer);
}
