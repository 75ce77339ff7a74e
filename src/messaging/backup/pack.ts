import { Failure, type FailureCode } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { readJson } from './json-pieces';
import type { PackerAnswer, PackerJob } from './packer';
import { receivePieces, sendPieces } from './piece-port';
import type { BackupSealedPart } from './sealed-part';

export const MIN_PASSWORD_LENGTH = 8;

/** What can be said of a part that doesn't open; everything else means that it is malformed. */
const REASONS: readonly FailureCode[] = ['backup_password_missing', 'backup_not_opened'];

/** Seals a text that is made piece by piece. It has been opened again when this resolves. */
export async function sealBackupPart(
  password: string,
  pieces: Iterable<string>,
  maxBytes: number,
): Promise<BackupSealedPart> {
  if (password.trim().length < MIN_PASSWORD_LENGTH) throw new Failure('backup_password_short');
  const { port, worker } = startPacker({ op: 'seal', password, maxBytes });
  try {
    const answer = new Promise<PackerAnswer>((resolve) => {
      worker.onmessage = ({ data }) => resolve(data);
      worker.onerror = ({ message }) => resolve(message);
    });
    void sendPieces(port, pieces);
    const part = await answer;
    if (typeof part !== 'string') return part;
    appLog.warn('backup', 'part not sealed', part);
    throw new Failure('backup_unchecked');
  } finally {
    worker.terminate();
    port.close();
  }
}

/** The value that was sealed, in documents as `readJson` makes them. */
export async function* openBackupPart(
  password: string,
  part: BackupSealedPart,
  { maxBytes, depth }: { maxBytes: number; depth: number },
): AsyncGenerator<unknown> {
  const { port, worker } = startPacker({ op: 'open', password, part, maxBytes, depth });
  try {
    const pieces = receivePieces(port);
    worker.onerror = ({ message }) =>
      port.dispatchEvent(new MessageEvent('message', { data: { failure: message } }));
    yield* readJson(pieces, depth);
  } catch (error) {
    const code = REASONS.find((reason) => error instanceof Error && error.message === reason);
    appLog.warn('backup', 'part not opened', error);
    throw new Failure(code ?? 'backup_malformed');
  } finally {
    worker.terminate();
    port.close();
  }
}

type Unsent<Job> = Job extends unknown ? Omit<Job, 'port'> : never;

function startPacker(job: Unsent<PackerJob>): { port: MessagePort; worker: Worker } {
  const { port1, port2 } = new MessageChannel();
  const worker = new Worker(new URL('./packer.ts', import.meta.url), { type: 'module' });
  worker.postMessage({ ...job, port: port2 }, [port2]);
  return { port: port1, worker };
}
