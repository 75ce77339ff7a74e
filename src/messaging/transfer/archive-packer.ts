// Runs in a worker of its own: packing a whole history takes seconds.
import { bytesToHex } from '../../common/bytes';
import type { FailureCode } from '../../platform/failure';
import { gunzip, gzip } from '../backup/gzip';
import { cutJson } from '../backup/json-pieces';
import { receivePieces, sendPieces } from '../backup/piece-port';

const IV_BYTES = 12;
/** More than a page could hold. */
const MAX_TEXT_BYTES = 2 ** 30;

export type ArchiveJob = { key: CryptoKey } & (
  | { op: 'seal' }
  | { op: 'open'; sealed: ArrayBuffer; sha: string; depth: number }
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

self.addEventListener('message', ({ data }: MessageEvent<ArchiveJob>) => void run(data), {
  once: true,
});

async function run(job: ArchiveJob): Promise<void> {
  if (job.op === 'open') {
    await sendPieces(self, cutJson(open(job), job.depth), messageOf);
    return;
  }
  const answer = await seal(job.key, receivePieces(self)).catch(messageOf);
  self.postMessage({ answer } satisfies ArchiveAnswer);
}

async function seal(
  key: CryptoKey,
  pieces: AsyncIterable<Uint8Array<ArrayBuffer>>,
): Promise<SealedArchive> {
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES));
  const packed = await gzip(pieces);
  const file = new Blob([iv, await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, packed)]);
  return { file, sha: await sha256Hex(await file.arrayBuffer()) };
}

async function* open({ key, sealed, sha }: ArchiveJob & { op: 'open' }) {
  if ((await sha256Hex(sealed)) !== sha) throw failure('transfer_changed');
  const iv = new Uint8Array(sealed, 0, Math.min(IV_BYTES, sealed.byteLength));
  const content = new Uint8Array(sealed, iv.length);
  const packed = await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, content).catch(() => {
    throw failure('transfer_not_opened');
  });
  yield* gunzip(new Uint8Array(packed), MAX_TEXT_BYTES);
}

async function sha256Hex(bytes: ArrayBuffer): Promise<string> {
  return bytesToHex(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)));
}

function failure(code: FailureCode): Error {
  return new Error(code);
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
