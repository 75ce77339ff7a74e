import { base64ToBytes, bytesToBase64 } from '../../common/bytes';
import type { FilesystemService, PhoneFile } from '../phone-plugins';

const NOT_THERE = 'OS-PLUG-FILE-0008';

export type PhoneFiles = ReturnType<typeof createPhoneFiles>;

/**
 * Files of one of the phone's folders. Everything else than a missing file is thrown: it says nothing
 * about what the file holds.
 */
export function createPhoneFiles(plugin: FilesystemService, directory: PhoneFile['directory']) {
  const at = (path: string) => ({ path, directory });

  return {
    /** The text of a file, or null when there is none. */
    async readText(path: string): Promise<string | null> {
      const file = await orNull(plugin.readFile({ ...at(path), encoding: 'utf8' }));
      return file && String(file.data);
    },

    async readBytes(path: string): Promise<Uint8Array<ArrayBuffer>> {
      return base64ToBytes(String((await plugin.readFile(at(path))).data));
    },

    /** Begins a file, in place of an older one, and answers its size. */
    async begin(path: string, data: string | Uint8Array): Promise<number> {
      const { bytes, ...content } = contentOf(data);
      await plugin.writeFile({ ...at(path), ...content, recursive: true });
      return bytes;
    },

    /** Answers by how much the file should have grown. */
    async append(path: string, data: string | Uint8Array): Promise<number> {
      const { bytes, ...content } = contentOf(data);
      await plugin.appendFile({ ...at(path), ...content });
      return bytes;
    },

    facts: (path: string) => plugin.stat(at(path)),

    /** A write may end early without an error. */
    async checkSize(path: string, bytes: number): Promise<void> {
      const { size } = await plugin.stat(at(path));
      if (size !== bytes) throw new Error(`file has ${size} bytes instead of ${bytes}`);
    },

    async exists(path: string): Promise<boolean> {
      return (await orNull(plugin.stat(at(path)))) !== null;
    },

    /** Answers whether there was such a file. */
    async move(from: string, to: string): Promise<boolean> {
      return (await orNull(plugin.rename({ from, to, directory }))) !== null;
    },

    async remove(path: string): Promise<void> {
      await orNull(plugin.deleteFile(at(path)));
    },

    /** What a folder holds, which is made when it isn't there. */
    async list(path: string) {
      // Mostly it is, and is then refused; listing tells whether all is well.
      await plugin.mkdir({ ...at(path), recursive: true }).catch(() => undefined);
      return (await plugin.readdir(at(path))).files;
    },
  };
}

function contentOf(data: string | Uint8Array) {
  if (typeof data !== 'string') return { data: bytesToBase64(data), bytes: data.length };
  return { data, encoding: 'utf8' as const, bytes: new TextEncoder().encode(data).length };
}

/** Null when the file isn't there; an answer without content counts as an empty record. */
async function orNull<Answer>(call: Promise<Answer>): Promise<NonNullable<Answer> | null> {
  try {
    return (await call) ?? ({} as NonNullable<Answer>);
  } catch (error) {
    if ((error as { code?: unknown } | null)?.code === NOT_THERE) return null;
    throw error;
  }
}
