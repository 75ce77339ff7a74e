import type { PlatformBridge, UnsavedFile } from '../../common/bridge';
import { base64ToBytes } from '../../common/bytes';
import { sanitizeSaveFileName } from '../../common/file-name';
import { createQueues } from '../../common/queues';
import type { PhoneFiles } from './files';

const FOLDER = 'Documents';
const UNFINISHED = /^[0-9a-f-]{36}\.part$/;
const MOST_REFUSED_NAMES = 5;
const DENIED = 'OS-PLUG-FILE-0007';

interface OpenFile {
  part: string;
  fileName: string;
  bytes: number;
}

/**
 * Keeps files in the phone's documents, where every file manager finds them. A file has a name of its
 * own until it is complete, and never takes that of another.
 */
export function createAndroidSaving(files: PhoneFiles) {
  const open = new Map<number, OpenFile>();
  const queues = createQueues();
  let lastId = 0;
  let tidied: Promise<void> | null = null;

  /** Deletes what an end of the application has left unfinished. */
  async function tidy(): Promise<void> {
    try {
      for (const { name } of await files.list('')) {
        if (UNFINISHED.test(name)) await files.remove(name);
      }
    } catch {
      // It only takes up room.
    }
  }

  async function begin(fileName: string): Promise<number> {
    tidied ??= tidy();
    await tidied;
    const part = `${crypto.randomUUID()}.part`;
    // Older systems ask the user here.
    await files.begin(part, new Uint8Array());
    lastId++;
    open.set(lastId, { part, fileName: sanitizeSaveFileName(fileName), bytes: 0 });
    return lastId;
  }

  async function write(id: number, piece: Uint8Array): Promise<void> {
    const file = fileOf(id);
    file.bytes += await files.append(file.part, piece);
  }

  async function finish(id: number) {
    const { part, fileName, bytes } = fileOf(id);
    await files.checkSize(part, bytes);
    const name = await queues.run('names', () => takeName(part, fileName));
    open.delete(id);
    // Only what is written under a name is shown to galleries, and older systems miss a renaming.
    await files.append(name, new Uint8Array()).catch(() => undefined);
    return { ok: true, path: `${FOLDER}/${name}`, bytes } as const;
  }

  /** Gives the file the first name that is free. */
  async function takeName(part: string, fileName: string): Promise<string> {
    let refusals = 0;
    for (let copy = 1; ; copy++) {
      const name = copy === 1 ? fileName : numbered(fileName, copy);
      if (await files.exists(name)) continue;
      try {
        if (await files.move(part, name)) return name;
        throw new Error('file is gone');
      } catch (error) {
        // Another application's file may have the name without being seen from here.
        refusals++;
        if (refusals === MOST_REFUSED_NAMES) throw error;
      }
    }
  }

  function fileOf(id: number): OpenFile {
    const file = open.get(id);
    if (!file) throw new Error('bad arguments');
    return file;
  }

  function cancel(id: number): void {
    const file = open.get(id);
    open.delete(id);
    if (file) void files.remove(file.part).catch(() => undefined);
  }

  return {
    fileSaveOpen: (fileName) => answered(async () => ({ ok: true, id: await begin(fileName) })),
    fileSaveWrite: (id, piece) =>
      answered(async () => {
        await write(id, piece);
        return { ok: true };
      }),
    fileSaveFinish: (id) => answered(() => finish(id)),
    fileSaveCancel: cancel,

    saveFile: ({ dataBase64, fileName }) =>
      answered(async () => {
        if (!dataBase64) throw new Error('empty data');
        const bytes = base64ToBytes(dataBase64);
        const id = await begin(fileName);
        try {
          await write(id, bytes);
          return await finish(id);
        } finally {
          // Nothing is left to cancel once it is finished.
          cancel(id);
        }
      }),
  } satisfies Partial<PlatformBridge>;
}

function numbered(fileName: string, copy: number): string {
  const dot = fileName.lastIndexOf('.');
  const end = dot > 0 ? dot : fileName.length;
  return `${fileName.slice(0, end)} (${copy})${fileName.slice(end)}`;
}

async function answered<Answer extends { ok: true }>(
  job: () => Promise<Answer>,
): Promise<Answer | Extract<UnsavedFile, { error: string }>> {
  try {
    return await job();
  } catch (error) {
    const { code, message = String(error) } = error as { code?: unknown; message?: string };
    if (code === DENIED || /EACCES|EPERM/.test(message)) {
      return { ok: false, error: message, reason: 'no_access' };
    }
    if (message.includes('ENOSPC')) return { ok: false, error: message, reason: 'no_space' };
    return { ok: false, error: message };
  }
}
