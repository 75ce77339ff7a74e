// Runs in a worker of its own: packing a whole history takes seconds.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex } from '../../common/bytes';
import type { FailureCode } from '../../platform/failure';
import { gunzip, gzip } from '../backup/gzip';
import { cutJson } from '../backup/json-pieces';
import { receivePieces, sendPieces } from '../backup/piece-port';
import { createGcmStream, type GcmKeys } from '../files/gcm';
import { createGcmOpener } from '../files/open-sealed';
import { createPieceLine } from '../files/pieces';
import { piecesOf } from '../files/stream-pieces';

const IV_BYTES = 12;
/** More than a page could hold. */
const MAX_TEXT_BYTES = 2 ** 30;

export type ArchiveJob = { keys: GcmKeys } & (
  | { op: 'seal' }
  | { op: 'open'; sealed: Blob; sha: string; depth: number }
);

export interface SealedArchive {
  file: Blob;
  /** Of the whole file, in hexadecimal digits. */
  sha: string;
}

/** The sealed archive, or what went wrong. */
export interface ArchiveAnswer {
  answer: SealedArchive | string;
}

type Bytes = Uint8Array<ArrayBuffer>;

self.addEventListener('message', ({ data }: MessageEvent<ArchiveJob>) => void run(data), {
  once: true,
});

async function run(job: ArchiveJob): Promise<void> {
  if (job.op === 'open') {
    await sendPieces(self, cutJson(open(job), job.depth), messageOf);
    return;
  }
  const answer = await seal(job.keys, receivePieces(self)).catch(messageOf);
  self.postMessage({ answer } satisfies ArchiveAnswer);
}

/** An archive can be larger than the memory of a phone, so only pieces of it are ever there. */
async function seal(keys: GcmKeys, pieces: AsyncIterable<Bytes>): Promise<SealedArchive> {
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES));
  const gcm = await createGcmStream(keys, iv);
  const line = createPieceLine(gcm.encrypt);
  for await (const packed of piecesOf(gzip(limited(pieces)))) await line.take(packed);
  await line.end();
  const file = new Blob([iv, await line.finish('', await gcm.tag())]);
  return { file, sha: await sha256Hex(file) };
}

async function* open({ keys, sealed, sha }: ArchiveJob & { op: 'open' }) {
  if ((await sha256Hex(sealed)) !== sha) throw failure('transfer_changed');
  const iv = new Uint8Array(await sealed.slice(0, IV_BYTES).arrayBuffer());
  const opener = await createGcmOpener(keys, iv);
  const content = sealed.slice(IV_BYTES).stream();
  for await (const piece of piecesOf(content)) await opener.take(piece);
  const packed = await opener.finish('').catch(() => {
    throw failure('transfer_not_opened');
  });
  yield* gunzip(piecesOf(packed.stream()), MAX_TEXT_BYTES);
}

/** The new device would refuse a longer text, after hours on the line. */
async function* limited(pieces: AsyncIterable<Bytes>): AsyncGenerator<Bytes> {
  let size = 0;
  for await (const piece of pieces) {
    size += piece.length;
    if (size > MAX_TEXT_BYTES) throw failure('transfer_too_long');
    yield piece;
  }
}

async function sha256Hex(file: Blob): Promise<string> {
  const hash = sha256.create();
  for await (const piece of piecesOf(file.stream())) hash.update(piece);
  return bytesToHex(hash.digest());
}

function failure(code: FailureCode): Error {
  return new Error(code);
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
