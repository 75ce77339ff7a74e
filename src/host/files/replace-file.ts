import { createHash, randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { type FileHandle, link, mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';

const TEMPORARY_NAME = /^[0-9a-f-]{36}\.tmp$/;
const LEFTOVER_AGE_MS = 60_000;
/** Leaves room in the 255 characters of a file name for what setting aside appends. */
const LONGEST_PREFIX = 200;
const PAUSES_MS = [10, 30, 100, 300, 600];

/**
 * Replaces a file as a whole: whatever happens on the way, the name holds either the old content or
 * the new one, and once this has answered a power cut can't take the new one back.
 */
export async function replaceFile(
  path: string,
  content: string | ((file: FileHandle) => Promise<void>),
): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const replacement = await beginReplacement(path, 0o600);
  try {
    if (typeof content === 'string') await replacement.file.writeFile(content);
    else await content(replacement.file);
    await replacement.finish();
  } catch (error) {
    await replacement.abandon();
    throw error;
  }
}

/** The same in steps, for content that arrives over time. Ends with one of the two functions. */
export async function beginReplacement(path: string, mode: number) {
  const folder = dirname(path);
  // A name of its own, because another copy of the application may write in the same folder.
  const temporary = join(folder, `${randomUUID()}.tmp`);
  const file = await open(temporary, 'wx', mode);
  return {
    file,
    async finish(): Promise<void> {
      try {
        await file.sync();
      } finally {
        await file.close();
      }
      await patiently(() => rename(temporary, path));
      await flushFolder(folder);
    },
    async abandon(): Promise<void> {
      try {
        // At once, because the process may be about to end.
        rmSync(temporary, { force: true });
      } catch {
        // It only takes up room.
      }
      await file.close().catch(() => undefined);
    },
  };
}

/** Makes a rename in the folder durable. Windows has no such call and needs none. */
export async function flushFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return;
  const handle = await open(folder, 'r');
  try {
    await handle.sync();
  } catch (error) {
    // Some file systems can't flush a folder; they are no reason to refuse the write.
    if (!hasCode(error, 'EINVAL', 'ENOTSUP')) throw error;
  } finally {
    await handle.close();
  }
}

/**
 * Keeps what stands under a name that is about to be replaced, under a second name beside it. The
 * first name stays, so there is no moment without a file. Answers the second name.
 */
export async function setAside(path: string): Promise<string> {
  const { mtime } = await stat(path);
  // The time of the damaged file itself, so that a second try finds the copy of the first.
  const aside = `${asidePrefix(path)}${mtime.toISOString().replaceAll(':', '-')}`;
  try {
    await link(path, aside);
  } catch (error) {
    // File systems without links, and folders that stand in a file's place, can only be renamed.
    if (!hasCode(error, 'EEXIST')) await rename(path, aside);
  }
  return aside;
}

/** Deletes every copy that was set aside from this file. */
export async function removeAsides(path: string): Promise<void> {
  const prefix = basename(asidePrefix(path));
  const folder = dirname(path);
  for (const name of await readdir(folder)) {
    if (!name.startsWith(prefix)) continue;
    await patiently(() => rm(join(folder, name), { force: true, recursive: true }));
  }
}

/** Deletes what writes of ended processes left behind. */
export async function removeLeftovers(folder: string): Promise<void> {
  try {
    for (const name of await readdir(folder)) {
      if (!TEMPORARY_NAME.test(name)) continue;
      const path = join(folder, name);
      const { mtimeMs } = await stat(path);
      if (Date.now() - mtimeMs > LEFTOVER_AGE_MS) await rm(path, { force: true });
    }
  } catch {
    // They only take up room.
  }
}

/**
 * Another program has the file, on Windows mostly a virus scanner for a moment, or the system can't
 * give it out now. That says nothing about what it holds.
 */
export function isHeld(error: unknown): boolean {
  // UNKNOWN is what Windows answers for a cloud folder's file that isn't there yet.
  return hasCode(error, 'EBUSY', 'EPERM', 'EACCES', 'EMFILE', 'ENFILE', 'UNKNOWN');
}

/** Tries again for about a second while the file is held. */
export async function patiently<Result>(job: () => Result | Promise<Result>): Promise<Result> {
  for (const pause of PAUSES_MS) {
    try {
      return await job();
    } catch (error) {
      if (!isHeld(error)) throw error;
      await setTimeout(pause);
    }
  }
  return job();
}

export function hasCode(error: unknown, ...codes: string[]): boolean {
  return codes.includes(String((error as { code?: unknown } | null)?.code));
}

export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

function asidePrefix(path: string): string {
  const name = basename(path);
  const short =
    name.length <= LONGEST_PREFIX ? name : createHash('sha256').update(name).digest('hex');
  return join(dirname(path), `${short}.aside-`);
}
