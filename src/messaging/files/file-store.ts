/**
 * So much of a file is in memory before it goes to the disk. Chromium can't read what pages keep in
 * its memory any more once it is more than 500 MB of all their files.
 */
export const MOST_IN_MEMORY = 32 * 1024 * 1024;

/** Any address will do, and this one leads nowhere. */
const ADDRESS = 'https://file.invalid/';

/** Takes a file as it is made. */
export interface FileStore {
  add(bytes: ArrayBuffer): Promise<void>;
  finish(type: string): Promise<Blob>;
}

export function createFileStore(mostInMemory = MOST_IN_MEMORY): FileStore {
  const onDisk: Promise<Blob>[] = [];
  const inMemory: Blob[] = [];
  let memoryBytes = 0;
  return {
    async add(bytes) {
      inMemory.push(new Blob([bytes]));
      memoryBytes += bytes.byteLength;
      if (memoryBytes <= mostInMemory) return;
      const part = new Blob(inMemory.splice(0));
      memoryBytes = 0;
      // Where there is no room, the memory has to do.
      onDisk.push(moveToDisk(part).catch(() => part));
      await onDisk.at(-2);
    },
    finish: async (type) => new Blob([...(await Promise.all(onDisk)), ...inMemory], { type }),
  };
}

/**
 * The same bytes, which leave the disk with the last blob that has them, and with this page at the
 * latest: the store in which they lie has no name any more.
 */
async function moveToDisk(part: Blob): Promise<Blob> {
  const name = crypto.randomUUID();
  const store = await caches.open(name);
  await caches.delete(name);
  await store.put(ADDRESS, new Response(part));
  return (await store.match(ADDRESS))?.blob() ?? part;
}
