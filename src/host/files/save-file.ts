/*
 * Saves files for a page at a place the user picks, either in one call from base64 text or in
 * steps, where opening answers an id for the writes and for the finish or cancel that ends them.
 * Both ways share the helpers that open and finish a file. The content gathers in a temporary file
 * that takes the chosen name only at the end, and errors on the way come back as answers with ok
 * false.
 */
import { realpath, stat, writeFile } from 'node:fs/promises';
import type { Failure, SaveFileResult } from '../../common/bridge';
import { sanitizeSaveFileName } from '../../common/file-name';
import { isRecord } from '../../common/record';
import { createPageThings } from '../page-things';
import type { PageHandlers } from '../serve-bridge';
import { beginReplacement, errorText } from './replace-file';

/** How Windows knows a file that came from the internet. */
const ZONE_MARKER = '[ZoneTransfer]\r\nZoneId=3\r\n\r\n';
/** A new file gets what the user's own settings leave of it. */
const NEW_FILE_MODE = 0o666;

type SaveMember =
  'saveFile' | 'fileSaveOpen' | 'fileSaveWrite' | 'fileSaveFinish' | 'fileSaveCancel';
type OpenFile = Awaited<ReturnType<typeof openChosenFile>>;

interface SavingOptions {
  /** Asks the user for a place; null when there is none. */
  choosePath: (suggestedName: string) => Promise<string | null>;
  log: (text: string) => void;
  platform?: string;
}

/** Keeps files of the page where the user wants them. */
export function createSaving({ choosePath, log, platform = process.platform }: SavingOptions) {
  const files = createPageThings<OpenFile>((file) => void file.abandon());

  async function open(fileName: unknown): Promise<OpenFile | null> {
    const path = await choosePath(sanitizeSaveFileName(fileName));
    return path ? openChosenFile(path) : null;
  }

  // The marker is written after the rename, because until then the final name stands for the older
  // file or for none. If that fails it is only logged: the content is already saved.
  async function finish(file: OpenFile): Promise<SaveFileResult> {
    const saved = await file.finish();
    if (platform === 'win32') {
      await writeFile(`${file.path}:Zone.Identifier`, ZONE_MARKER).catch((error) =>
        log(`saved without zone marker: ${errorText(error)}`),
      );
    }
    return { ok: true, path: file.path, bytes: saved };
  }

  function failed(error: unknown): Failure {
    log(`save failed: ${errorText(error)}`);
    return { ok: false, error: errorText(error) };
  }

  return {
    async saveFile(_page, request) {
      const { dataBase64, fileName } = isRecord(request) ? request : {};
      // Checked before the user is asked for a place. A request that is no record ends here too.
      if (typeof dataBase64 !== 'string' || dataBase64 === '') {
        return { ok: false, error: 'empty data' };
      }
      let file: OpenFile | null = null;
      try {
        file = await open(fileName);
        if (!file) return { ok: false, canceled: true };
        await file.write(Buffer.from(dataBase64, 'base64'));
        return await finish(file);
      } catch (error) {
        // Works after a finish that failed halfway as well: a second close is swallowed and a
        // temporary file that is gone is ignored.
        await file?.abandon();
        return failed(error);
      }
    },

    async fileSaveOpen(page, fileName) {
      try {
        const file = await open(fileName);
        return file ? { ok: true, id: files.add(page, file) } : { ok: false, canceled: true };
      } catch (error) {
        return failed(error);
      }
    },

    async fileSaveWrite(page, id, piece) {
      const file = files.get(page, id);
      if (!file || !(piece instanceof Uint8Array)) return { ok: false, error: 'bad arguments' };
      try {
        await file.write(piece);
        return { ok: true };
      } catch (error) {
        return failed(error);
      }
    },

    async fileSaveFinish(page, id) {
      const file = files.take(page, id);
      if (!file) return { ok: false, error: 'bad arguments' };
      try {
        return await finish(file);
      } catch (error) {
        await file.abandon();
        return failed(error);
      }
    },

    fileSaveCancel(page, id) {
      // Nobody waits for this, and nothing is left unhandled, since abandon swallows its own
      // errors.
      void files.take(page, id)?.abandon();
    },
  } satisfies PageHandlers<SaveMember>;
}

/** An older file stays whole beside the new one until that is complete. */
async function openChosenFile(chosenPath: string) {
  // A link goes on leading to the file.
  const path = await realpath(chosenPath).catch(() => chosenPath);
  const old = await stat(path).catch(() => null);
  // Made beside the real file, so that the rename replaces what a link leads to and not the link.
  const replacement = await beginReplacement(path, NEW_FILE_MODE);
  const { file, finish, abandon } = replacement;
  let written = 0;
  return {
    path: chosenPath,
    abandon,
    // Each call goes on from the handle's current position, so 'ne' and then 'w' make 'new' and a
    // count of 3. The pieces must be awaited one after the other.
    async write(piece: Uint8Array): Promise<void> {
      await file.writeFile(piece);
      written += piece.length;
    },
    async finish(): Promise<number> {
      // Some drives have no such rights.
      if (old) await file.chmod(old.mode).catch(() => undefined);
      // This calls the replacement's finish, not the method around it. It closes the handle, so
      // the rights have to be set before.
      await finish();
      return written;
    },
  };
}
