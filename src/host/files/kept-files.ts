import { mkdir, readdir, readFile, rm, stat, statfs, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { HostHandlers, KeptPiece } from '../../common/bridge';
import { accountFolderName } from './chat-names';
import { errorText, hasCode, patiently } from './replace-file';

/** Nothing in it leads out of the folder, or is a device of Windows. */
const PIECE_NAME = /^[\da-f]{16,100}\.[\da-z]{1,10}$/;
const MOST_PIECE_BYTES = 4 * 1024 * 1024;
/** So much of the disk stays free: texts and keys need it more. */
const SPARE_BYTES = 1024 ** 3;
const AT_ONCE = 64;

type KeptMember = 'keptList' | 'keptRead' | 'keptWrite' | 'keptDelete';

interface KeptFilesOptions {
  /** The application's data folder of this user; the files stand in "files" below it. */
  folder: string;
  log: (text: string) => void;
  spareBytes?: number;
}

/**
 * Keeps pieces of sealed files, in one folder per account. Nothing is flushed to the disk: the page
 * knows by the seal whether a file is whole.
 */
export function createKeptFiles({ folder, log, spareBytes = SPARE_BYTES }: KeptFilesOptions) {
  function folderOf(account: unknown): string {
    if (typeof account !== 'string' || !account.trim()) throw new Error('bad account');
    return join(folder, 'files', accountFolderName(account));
  }

  function pathOf(account: unknown, name: unknown): string {
    if (typeof name !== 'string' || !PIECE_NAME.test(name)) throw new Error('bad name');
    return join(folderOf(account), name);
  }

  async function answered<Answer extends object>(job: string, act: () => Promise<Answer>) {
    try {
      return { ok: true, ...(await act()) } as const;
    } catch (error) {
      // Most files that are looked for were never kept.
      if (!hasCode(error, 'ENOENT')) log(`kept files: ${job} failed: ${errorText(error)}`);
      return { ok: false, error: errorText(error) } as const;
    }
  }

  const handlers: HostHandlers<KeptMember> = {
    keptList: (account) =>
      answered('list', async () => ({ pieces: await listPieces(folderOf(account)) })),

    keptRead: (account, name) =>
      answered('read', async () => {
        const path = pathOf(account, name);
        return { bytes: new Uint8Array(await patiently(() => readFile(path))) };
      }),

    keptWrite: (account, name, bytes) =>
      answered('write', async () => {
        const path = pathOf(account, name);
        if (!(bytes instanceof Uint8Array) || bytes.length > MOST_PIECE_BYTES) {
          throw new Error('bad piece');
        }
        await mkdir(folderOf(account), { recursive: true });
        const { bavail, bsize } = await statfs(folder);
        if (bavail * bsize < spareBytes) throw new Error('no room');
        await patiently(() => writeFile(path, bytes, { mode: 0o600 }));
        return {};
      }),

    keptDelete: (account, names) =>
      answered('delete', async () => {
        if (!Array.isArray(names)) throw new Error('bad names');
        const paths = names.map((name) => pathOf(account, name));
        await eachOf(paths, (path) => patiently(() => rm(path, { force: true })));
        return {};
      }),
  };
  return handlers;
}

async function listPieces(folder: string): Promise<KeptPiece[]> {
  const names = await readdir(folder).catch((error) => {
    if (hasCode(error, 'ENOENT')) return [];
    throw error;
  });
  const pieces: KeptPiece[] = [];
  await eachOf(names, async (name) => {
    const facts = await stat(join(folder, name)).catch(() => null);
    if (facts) pieces.push({ name, bytes: facts.size, writtenAt: facts.mtimeMs });
  });
  return pieces;
}

/** There may be thousands. */
async function eachOf(items: readonly string[], act: (item: string) => Promise<void>) {
  const waiting = items.values();
  const workers = Array.from({ length: AT_ONCE }, async () => {
    for (const item of waiting) await act(item);
  });
  await Promise.all(workers);
}
