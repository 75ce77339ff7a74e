// Runs in a worker of its own: packing a whole history takes seconds.
import { cutJson } from './json-pieces';
import { receivePieces, sendPieces } from './piece-port';
import { type BackupSealedPart, openPart, PartError, sealPart } from './sealed-part';

export type PackerJob = { password: string; maxBytes: number } & (
  | { op: 'seal' }
  | { op: 'open'; part: BackupSealedPart; depth: number }
);

/** The sealed part, or what went wrong. */
export interface PackerAnswer {
  answer: BackupSealedPart | string;
}

self.addEventListener('message', ({ data }: MessageEvent<PackerJob>) => void run(data), {
  once: true,
});

async function run(job: PackerJob): Promise<void> {
  const { password, maxBytes } = job;
  if (job.op === 'open') {
    const pieces = cutJson(openPart(password, job.part, maxBytes), job.depth);
    await sendPieces(self, pieces, codeOf);
    return;
  }
  const answer = await seal(password, receivePieces(self), maxBytes).catch(codeOf);
  self.postMessage({ answer } satisfies PackerAnswer);
}

/** The user may delete everything else next, so whatever is wrong with the part has to show now. */
async function seal(
  password: string,
  pieces: AsyncIterable<Uint8Array<ArrayBuffer>>,
  maxBytes: number,
): Promise<BackupSealedPart> {
  const part = await sealPart(password, pieces);
  for await (const _bytes of openPart(password, part, maxBytes));
  return part;
}

function codeOf(error: unknown): string {
  return error instanceof PartError ? error.code : String(error);
}
