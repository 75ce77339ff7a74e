import { Failure, type FailureCode } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { readJson } from './json-pieces';
import type { PackerAnswer, PackerJob } from './packer';
import { receivePieces, sendPieces } from './piece-port';
import type { BackupSealedPart } from './sealed-part';

export const MIN_PASSWORD_LENGTH = 8;

export interface Opening {
  password: string;
  /** Nobody waits for it any longer; then nothing more comes. */
  signal?: AbortSignal;
}

/** What can be said of a part that doesn't open; everything else means that it is malformed. */
const REASONS: readonly FailureCode[] = ['backup_password_missing', 'backup_not_opened'];

/** Seals a text that is made piece by piece. It has been opened again when this resolves. */
export async function sealBackupPart(
  password: string,
  pieces: Iterable<string>,
  maxBytes: number,
): Promise<BackupSealedPart> {
  if (password.trim().length < MIN_PASSWORD_LENGTH) throw new Failure('backup_password_short');
  const worker = startPacker({ op: 'seal', password, maxBytes });
  try {
    const answer = new Promise<PackerAnswer['answer']>((resolve) => {
      worker.addEventListener('message', ({ data }) => data.answer && resolve(data.answer));
      worker.onerror = ({ message }) => resolve(message);
    });
    void sendPieces(worker, pieces);
    const part = await answer;
    if (typeof part !== 'string') return part;
    appLog.warn('backup', 'part not sealed', part);
    throw new Failure('backup_unchecked');
  } finally {
    worker.terminate();
  }
}

/** The value that was sealed, in documents as `readJson` makes them. */
export async function* openBackupPart(
  { password, signal }: Opening,
  part: BackupSealedPart,
  { maxBytes, depth }: { maxBytes: number; depth: number },
): AsyncGenerator<unknown> {
  signal?.throwIfAborted();
  const worker = startPacker({ op: 'open', password, part, maxBytes, depth });
  signal?.addEventListener('abort', () => worker.terminate());
  try {
    worker.onerror = ({ message }) =>
      worker.dispatchEvent(new MessageEvent('message', { data: { failure: message } }));
    yield* readJson(receivePieces(worker), depth);
  } catch (error) {
    const code = REASONS.find((reason) => error instanceof Error && error.message === reason);
    appLog.warn('backup', 'part not opened', error);
    throw new Failure(code ?? 'backup_malformed');
  } finally {
    worker.terminate();
  }
}

function startPacker(job: PackerJob): Worker {
  const worker = new Worker(new URL('./packer.ts', import.meta.url), { type: 'module' });
  worker.postMessage(job);
  return worker;
}
