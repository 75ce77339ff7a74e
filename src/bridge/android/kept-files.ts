/*
 * Lists, reads, writes and deletes byte pieces in a folder per account, through the file access it
 * is given. Each member finds the account's folder and does its work inside one wrapper, which
 * turns whatever is thrown into a failure answer. Nothing is remembered between calls, and calls
 * aren't queued here.
 */
import type { Failure, PlatformBridge } from '../../common/bridge';
import { accountFolder } from './chat-names';
import type { PhoneFiles } from './files';

type Members = Pick<PlatformBridge, 'keptList' | 'keptRead' | 'keptWrite' | 'keptDelete'>;

/** Keeps the pieces of sealed files in the application's own storage. */
export function createAndroidKeptFiles(files: PhoneFiles): Members {
  const folderOf = (account: string) => accountFolder(account, 'files');

  return {
    keptList: (account) =>
      answered(async () => {
        const found = await files.list(await folderOf(account));
        return {
          pieces: found.map(({ name, size, mtime }) => ({ name, bytes: size, writtenAt: mtime })),
        };
      }),
    keptRead: (account, name) =>
      answered(async () => ({
        bytes: await files.readBytes(`${await folderOf(account)}/${name}`),
      })),
    keptWrite: (account, name, bytes) =>
      answered(async () => {
        const path = `${await folderOf(account)}/${name}`;
        // The inner call runs first: it writes the bytes and gives the size that the check then
        // expects of the file.
        await files.checkSize(path, await files.begin(path, bytes));
        return {};
      }),
    keptDelete: (account, names) =>
      answered(async () => {
        const folder = await folderOf(account);
        // One after the other, so a throw leaves the later names untouched.
        for (const name of names) await files.remove(`${folder}/${name}`);
        return {};
      }),
  };
}

async function answered<Answer extends object>(
  job: () => Promise<Answer>,
): Promise<({ ok: true } & Answer) | Failure> {
  try {
    return { ok: true, ...(await job()) };
  } catch (error) {
    return { ok: false, error: error instanceof Error ? error.message : String(error) };
  }
}
