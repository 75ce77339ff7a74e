/*
 * Moves the packing and opening of an archive into a module worker that lives for one job. Both
 * directions start by posting the job to a new worker. Sealing then feeds text pieces in and waits
 * for a single answer, while opening takes pieces out and parses them as they are read.
 */
import { Failure, type FailureCode } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { readJson } from '../backup/json-pieces';
import { receivePieces, sendPieces } from '../backup/piece-port';
import type { GcmKeys } from '../files/gcm';
import type { ArchiveAnswer, ArchiveJob, SealedArchive } from './archive-packer';
import { ARCHIVE_DEPTH } from './archive-text';

/** What can be said of an archive that doesn't open; everything else is no archive. */
const REASONS: readonly FailureCode[] = ['transfer_changed', 'transfer_not_opened'];
const TOO_LONG: FailureCode = 'transfer_too_long';

/** Packs and seals a text that is made piece by piece. */
export async function sealArchive(keys: GcmKeys, pieces: Iterable<string>): Promise<SealedArchive> {
  const worker = startPacker({ op: 'seal', keys });
  try {
    const answer = new Promise<ArchiveAnswer['answer']>((resolve) => {
      worker.addEventListener('message', ({ data }) => data.answer && resolve(data.answer));
      worker.onerror = ({ message }) => resolve(message);
    });
    // Not awaited, since the worker may answer before it has taken every piece, as it can with a
    // text that is too long.
    void sendPieces(worker, pieces);
    const archive = await answer;
    if (archive === TOO_LONG) throw new Failure(TOO_LONG);
    if (typeof archive === 'string') throw new Error(archive);
    return archive;
  } finally {
    worker.terminate();
  }
}

/** The value that was sealed, in documents as `readJson` makes them. */
export async function* openArchive(
  keys: GcmKeys,
  sealed: Blob,
  sha: string,
): AsyncGenerator<unknown> {
  const depth = ARCHIVE_DEPTH;
  const worker = startPacker({ op: 'open', keys, sealed, sha, depth });
  try {
    worker.onerror = ({ message }) =>
      worker.dispatchEvent(new MessageEvent('message', { data: { failure: message } }));
    yield* readJson(receivePieces(worker), ARCHIVE_DEPTH);
  } catch (error) {
    // Errors are told apart by their message, so the worker has to report exactly these codes;
    // other failures become `transfer_unknown_format`.
    const code = REASONS.find((reason) => error instanceof Error && error.message === reason);
    appLog.warn('transfer', 'archive not opened', error);
    throw new Failure(code ?? 'transfer_unknown_format');
  } finally {
    // Also reached when the caller leaves its loop early, because that ends the generator.
    worker.terminate();
  }
}

function startPacker(job: ArchiveJob): Worker {
  const worker = new Worker(new URL('./archive-packer.ts', import.meta.url), { type: 'module' });
  worker.postMessage(job);
  return worker;
}
