import { getBridge } from '../../bridge/bridge';
import { perAccount } from '../../chats/account';
import type { KeptPiece, PlatformBridge } from '../../common/bridge';
import { appLog } from '../../platform/log';

const MOST_BYTES = 2 * 1024 ** 3;
/** Of what the browser gives this page, which has more to store than files. */
const MOST_SHARE = 1 / 2;
/** So much stays when something has to go. */
const AFTER_TIDYING = 0.9;

/** Where this build keeps sealed files in pieces. All of it may fail, and none of it matters much. */
type Store = Pick<PlatformBridge, 'keptList' | 'keptRead' | 'keptWrite' | 'keptDelete'>;

export type KeptRoom = NonNullable<ReturnType<typeof createRoom>>;

/** The pieces of the account's files, by name; null where this build keeps none. */
export const keptRoom = perAccount(({ jid }) => {
  const { keptList, keptRead, keptWrite, keptDelete } = getBridge();
  const isThere = jid && keptList && keptRead && keptWrite && keptDelete;
  return isThere ? createRoom({ keptList, keptRead, keptWrite, keptDelete }, jid) : null;
});

/** The files of one chat have names that begin alike. */
export const CHAT_DIGITS = 16;

interface KeptFacts {
  names: string[];
  bytes: number;
  usedAt: number;
}

function createRoom(store: Store, account: string) {
  let mostBytes = MOST_BYTES;
  let usedBytes = 0;
  /** Before the first piece is added, and whenever there are too many. */
  let tidied: Promise<void> | null = null;

  async function list(): Promise<readonly KeptPiece[]> {
    const answer = await store.keptList(account);
    if (!answer.ok) throw new Error(answer.error);
    return answer.pieces;
  }

  /**
   * Counts what is there. When it is too much, the chat that has most loses what was used longest ago:
   * nobody pushes out the photos of the others. The last file stays, however large it is.
   */
  async function tidy(): Promise<void> {
    const { quota = Infinity } = (await navigator.storage?.estimate()) ?? {};
    mostBytes = Math.min(MOST_BYTES, quota * MOST_SHARE);
    const files = new Map<string, KeptFacts>();
    for (const { name, bytes, writtenAt } of await list()) {
      const whole = name.replace(/\..*/, '');
      const file = files.get(whole) ?? { names: [], bytes: 0, usedAt: 0 };
      files.set(whole, file);
      file.names.push(name);
      file.bytes += bytes;
      file.usedAt = Math.max(file.usedAt, writtenAt);
    }
    usedBytes = sizeOf([...files.values()]);
    if (usedBytes <= mostBytes) return;
    const chats = new Map<string, KeptFacts[]>();
    const oldestFirst = [...files].sort(([, a], [, b]) => a.usedAt - b.usedAt);
    for (const [name, file] of oldestFirst.slice(0, -1)) {
      const chat = name.slice(0, CHAT_DIGITS);
      chats.set(chat, [...(chats.get(chat) ?? []), file]);
    }
    const gone: string[] = [];
    while (usedBytes > mostBytes * AFTER_TIDYING) {
      const [fullest] = [...chats.values()].sort((a, b) => sizeOf(b) - sizeOf(a));
      const file = fullest?.shift();
      if (!file) break;
      gone.push(...file.names);
      usedBytes -= file.bytes;
    }
    appLog.info('upload', 'kept files dropped', { pieces: gone.length });
    await store.keptDelete(account, gone);
  }

  return {
    async read(name: string): Promise<Uint8Array<ArrayBuffer> | null> {
      const answer = await store.keptRead(account, name).catch(() => null);
      return answer?.ok ? answer.bytes : null;
    },

    /** False when it isn't kept. What was used longest ago makes room for it. */
    async write(name: string, bytes: Uint8Array<ArrayBuffer>): Promise<boolean> {
      try {
        if (usedBytes + bytes.length > mostBytes) tidied = null;
        tidied ??= tidy();
        await tidied;
        usedBytes += bytes.length;
        return (await store.keptWrite(account, name, bytes)).ok;
      } catch {
        tidied = null;
        return false;
      }
    },

    /** Writes a piece again as it was, so that its time is now. */
    touch(name: string, bytes: Uint8Array<ArrayBuffer>): void {
      store.keptWrite(account, name, bytes).catch(() => {});
    },

    /** Deletes the pieces whose names begin so. */
    async forget(start: string): Promise<void> {
      const names = (await list()).map(({ name }) => name).filter((name) => name.startsWith(start));
      const answer = names.length > 0 ? await store.keptDelete(account, names) : { ok: true };
      if (!answer.ok) throw new Error('not deleted');
    },
  };
}

function sizeOf(files: readonly KeptFacts[]): number {
  return files.reduce((sum, { bytes }) => sum + bytes, 0);
}
