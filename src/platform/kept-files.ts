import type { PlatformBridge } from '../common/bridge';
import { createIndexedTable, type IndexedTable } from './indexed-table';

type Members = Pick<PlatformBridge, 'keptList' | 'keptRead' | 'keptWrite' | 'keptDelete'>;

/** Keeps the pieces of sealed files in the page's own database, for builds whose host keeps none. */
export function browserKeptFiles(): Members {
  const tables = new Map<string, IndexedTable<File>>();

  function tableOf(account: string): IndexedTable<File> {
    const known = tables.get(account);
    if (known) return known;
    // It is no trouble when there is no space: everything in it can be fetched again.
    const table = createIndexedTable<File>(`orvanta.files.v1:${account}`, 'values', () => {});
    tables.set(account, table);
    return table;
  }

  return {
    async keptList(account) {
      const files = await tableOf(account).entries();
      const pieces = [...files].map(([name, { size, lastModified }]) => {
        return { name, bytes: size, writtenAt: lastModified };
      });
      return { ok: true, pieces };
    },
    async keptRead(account, name) {
      const file = await tableOf(account).get(name);
      if (!file) return { ok: false, error: 'not kept' };
      return { ok: true, bytes: new Uint8Array(await file.arrayBuffer()) };
    },
    async keptWrite(account, name, bytes) {
      // A file knows its size and its time without being read.
      await tableOf(account).put(name, new File([bytes], name));
      return { ok: true };
    },
    async keptDelete(account, names) {
      await tableOf(account).delete(...names);
      return { ok: true };
    },
  };
}
