/**
 * Larger files lie on the disk, which takes twice as long; the browser would keep all of them in its
 * memory.
 */
export const MOST_IN_MEMORY = 256 * 1024 * 1024;

/** Any address will do, and this one leads nowhere. */
const ADDRESS = 'https://file.invalid/';

/** Takes a file as it is made. */
export interface FileStore {
  add(bytes: ArrayBuffer): Promise<void>;
  finish(type: string): Promise<Blob>;
  /** For a file that will never be complete. */
  drop(): void;
}

type DiskFile = Awaited<ReturnType<typeof openDiskFile>>;

export function createFileStore(mostInMemory = MOST_IN_MEMORY): FileStore {
  const parts: ArrayBuffer[] = [];
  let size = 0;
  let disk: DiskFile | null | undefined;
  return {
    async add(bytes) {
      parts.push(bytes);
      size += bytes.byteLength;
      // Where a browser refuses, the memory has to do.
      if (size > mostInMemory && disk === undefined) disk = await openDiskFile().catch(() => null);
      if (disk) for (const part of parts.splice(0)) await disk.write(part);
    },
    finish: async (type) => (disk ? disk.finish(type) : new Blob(parts, { type })),
    drop: () => disk?.drop(),
  };
}

/**
 * A file on the disk that goes with its last blob, and with this page at the latest: the store in
 * which it lies has no name any more.
 */
async function openDiskFile() {
  const name = crypto.randomUUID();
  const store = await caches.open(name);
  await caches.delete(name);
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array<ArrayBuffer>>();
  const writer = writable.getWriter();
  const stored = store.put(ADDRESS, new Response(readable));
  // A full disk is noticed by whoever writes next.
  stored.catch((error) => writer.abort(error));
  return {
    write: (bytes: ArrayBuffer) => writer.write(new Uint8Array(bytes)),
    async finish(type: string): Promise<Blob> {
      await writer.close();
      await stored;
      const file = await (await store.match(ADDRESS))?.blob();
      if (!file) throw new Error('the file is gone');
      return file.slice(0, file.size, type);
    },
    drop: () => void writer.abort().catch(() => {}),
  };
}
