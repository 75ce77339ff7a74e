import {
  appendFileSync,
  existsSync,
  mkdirSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import type { HostHandlers } from '../common/bridge';

/** Every message from outside leaves lines here, and nobody may fill the disk with them. */
const MAX_FILE_BYTES = 50_000_000;

interface HostLogOptions {
  folder: string;
  /** The version of what hosts the page, as "name=value". */
  runtime: string;
  /** Shows a folder in the system's file manager, or fails. */
  openFolder: (folder: string) => Promise<unknown>;
  now?: () => Date;
  maxFileBytes?: number;
}

export type HostLog = ReturnType<typeof createHostLog>;

/** One file for everything that this run writes, the host's lines and the page's. */
export function createHostLog({
  folder,
  runtime,
  openFolder,
  now = () => new Date(),
  maxFileBytes = MAX_FILE_BYTES,
}: HostLogOptions) {
  let current: string | null = null;
  let size = 0;

  /** Chosen once: a run that lasts past midnight stays in the file of its first day. */
  function path(): string {
    current ??= openDailyLog();
    return current;
  }

  function openDailyLog(): string {
    const time = now().toISOString();
    const file = join(folder, `ruredazidar-${time.slice(0, 10)}.log`);
    mkdirSync(folder, { recursive: true });
    if (!existsSync(file)) {
      const system = `platform=${process.platform} arch=${process.arch}`;
      const header = `# RuredazIdar log started ${time} ${system} ${runtime}\n`;
      writeFileSync(file, header, { mode: 0o600 });
    }
    size = statSync(file).size;
    return file;
  }

  /** Of a full file only the latest one is kept, beside the one in use. */
  function makeRoom(bytes: number): void {
    const file = path();
    if (size + bytes > maxFileBytes) {
      renameSync(file, file.replace(/\.log$/, '.full.log'));
      current = null;
      path();
    }
    size += bytes;
  }

  /** A log that can't be written never stops what it reports on. */
  function append(line: string): void {
    try {
      const text = line.endsWith('\n') ? line : `${line}\n`;
      makeRoom(Buffer.byteLength(text));
      appendFileSync(path(), text, { mode: 0o600 });
    } catch (error) {
      console.error('[main] log write failed', error);
    }
  }

  const write = (source: string, text: string) =>
    append(`${now().toISOString()} [${source}] ${text}`);

  const handlers: HostHandlers<'logWrite' | 'logOpenFolder' | 'logPath'> = {
    logWrite(line) {
      if (typeof line === 'string') append(line);
    },
    async logOpenFolder() {
      mkdirSync(folder, { recursive: true });
      await openFolder(folder);
      return folder;
    },
    logPath: path,
  };

  return { handlers, path, write, main: (text: string) => write('main', text) };
}
