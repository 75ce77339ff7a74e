import { createHash } from 'node:crypto';
import { lstat, mkdir, readFile, rename, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { HostHandlers } from '../../common/bridge';
import { revisionOf } from '../../common/omemo-snapshot';
import { createQueues } from '../../common/queues';
import { isRecord } from '../../common/record';
import {
  identityOf,
  OmemoStoreError,
  type ValidSnapshot,
  validateOmemoSnapshot,
} from './omemo-checks';
import {
  errorText,
  flushFolder,
  hasCode,
  patiently,
  removeLeftovers,
  replaceFile,
} from './replace-file';

const FOREIGN_CHARACTERS = /[^a-z0-9@._-]+/g;
const LONGEST_NAME = 180;

export interface OmemoStoreOptions {
  /** The profile folder; the snapshots stand in "omemo" below it. */
  folder: string;
  /** Writes a line under "[main]". */
  log: (text: string) => void;
}

/** The last snapshot that this process read from or wrote to a path. */
interface LastSeen {
  identity: string;
  revision: number;
  /** Names the very file, so that an untouched one needn't be read again. */
  file: string;
}

/**
 * One file per account with its whole key store. The store refuses whatever could lose or replace
 * keys: a file that went missing or back in time, another identity, an older revision. It never
 * repairs, because a wrong guess here makes every conversation unreadable.
 */
export function createOmemoStore({ folder, log }: OmemoStoreOptions) {
  const snapshotFolder = join(folder, 'omemo');
  const lastSeen = new Map<string, LastSeen>();
  const queues = createQueues();
  void queues.run(snapshotFolder, () => removeLeftovers(snapshotFolder));

  const handlers = {
    async omemoLoad(accountBare) {
      const account = accountOf(accountBare);
      if (!account) return { ok: false, snapshot: null, error: 'bad account' };
      const path = pathOf(account);
      try {
        const snapshot = await queues.run(path, () => readSnapshot(path));
        const keys = snapshot ? Object.keys(snapshot).length : 0;
        const deviceId = snapshot?.deviceId ?? '';
        log(
          `omemo load account=${account} keys=${keys} hasId=${snapshot !== null} deviceId=${deviceId}`,
        );
        if (!snapshot) return { ok: true, snapshot, path };
        return { ok: true, snapshot, path, minimumSequence: revisionOf(snapshot) };
      } catch (error) {
        log(`omemo load FAIL ${errorText(error)}`);
        return { ok: false, snapshot: null, error: errorText(error) };
      }
    },

    async omemoSave(accountBare, snapshot) {
      const account = accountOf(accountBare);
      if (!account || !isRecord(snapshot)) return { ok: false, error: 'bad payload' };
      if (!snapshot.identityKeyPair || !snapshot.deviceId) {
        log(`omemo save REFUSED (no identity) account=${account}`);
        return { ok: false, error: 'refused: missing identity' };
      }
      const path = pathOf(account);
      try {
        const bytes = await queues.run(path, () => writeSnapshot(path, snapshot));
        log(`omemo saved account=${account} deviceId=${snapshot.deviceId} bytes=${bytes}`);
        return { ok: true, path, bytes };
      } catch (error) {
        log(`omemo save FAIL ${errorText(error)}`);
        return { ok: false, error: errorText(error) };
      }
    },

    async omemoSetAside(accountBare) {
      const account = accountOf(accountBare);
      if (!account) return { ok: false, error: 'bad account' };
      const path = pathOf(account);
      try {
        await queues.run(path, () => setUnreadableAside(path));
        log(`omemo set aside account=${account}`);
        return { ok: true };
      } catch (error) {
        log(`omemo set aside FAIL ${errorText(error)}`);
        return { ok: false, error: errorText(error) };
      }
    },
  } satisfies HostHandlers<'omemoLoad' | 'omemoSave' | 'omemoSetAside'>;

  const pathOf = (account: string) => join(snapshotFolder, snapshotFileName(account));

  async function readSnapshot(path: string): Promise<ValidSnapshot | null> {
    await refuseInterruptedWrite(path);
    const seen = lastSeen.get(path);
    const text = await readText(path);
    if (text === null) {
      if (seen || (await exists(path)) || (await exists(`${path}.bak`))) {
        throw new OmemoStoreError('OMEMO_STORE_RECOVERY_REQUIRED', 'primary snapshot missing');
      }
      return null;
    }
    const snapshot = parseSnapshot(text);
    validateOmemoSnapshot(snapshot);
    const identity = identityOf(snapshot);
    const revision = revisionOf(snapshot);
    if (seen && (identity !== seen.identity || revision < seen.revision)) {
      const reason = 'primary rolled back or identity changed';
      throw new OmemoStoreError('OMEMO_STORE_REVISION_CONFLICT', reason);
    }
    lastSeen.set(path, { identity, revision, file: await fileMark(path) });
    return snapshot;
  }

  /** Whatever the page says, keys that can be read stay where they are. */
  async function setUnreadableAside(path: string): Promise<void> {
    const isReadable = await readSnapshot(path).then(Boolean, () => false);
    if (isReadable) throw new Error('refused: the keys can be read');
    const mark = new Date().toISOString().replaceAll(':', '-');
    // As long as one of them is left, nobody takes the store for empty.
    for (const name of [path, `${path}.tmp`, `${path}.bak`]) {
      if (!(await exists(name))) continue;
      await patiently(() => rename(name, `${name}.aside-${mark}`));
      await flushFolder(snapshotFolder);
    }
    lastSeen.delete(path);
  }

  async function writeSnapshot(path: string, snapshot: unknown): Promise<number> {
    validateOmemoSnapshot(snapshot);
    if (!Object.hasOwn(snapshot, '__seq')) {
      throw new OmemoStoreError('OMEMO_STORE_INVALID', 'revision required for writes');
    }
    const identity = identityOf(snapshot);
    const revision = revisionOf(snapshot);
    const text = JSON.stringify(snapshot);
    await refuseConflict(path, text, identity, revision);

    const created = await mkdir(snapshotFolder, { recursive: true });
    await replaceFile(path, text);
    if (created) {
      await flushFolder(folder);
      await flushFolder(dirname(folder));
    }
    lastSeen.set(path, { identity, revision, file: await fileMark(path) });
    return Buffer.byteLength(text);
  }

  async function refuseConflict(path: string, text: string, identity: string, revision: number) {
    await refuseInterruptedWrite(path);
    const seen = lastSeen.get(path);
    // Reading a large store takes longer than writing it, so the file this process left there
    // itself is taken as read. Equal revisions need the content.
    const mark = await fileMark(path).catch(() => null);
    const untouched = seen && revision > seen.revision && mark === seen.file;
    const current = untouched ? null : await readSnapshot(path);
    const currentIdentity = current ? identityOf(current) : seen?.identity;
    if (currentIdentity !== undefined && currentIdentity !== identity) {
      throw new OmemoStoreError('OMEMO_STORE_IDENTITY_CHANGED', 'refusing identity replacement');
    }
    if (!current || revision > revisionOf(current)) return;
    if (revision < revisionOf(current) || !isDeepStrictEqual(JSON.parse(text), current)) {
      const reason = 'stale or conflicting snapshot';
      throw new OmemoStoreError('OMEMO_STORE_REVISION_CONFLICT', reason);
    }
  }

  return { handlers, settled: queues.settled };
}

function accountOf(accountBare: unknown): string {
  return typeof accountBare === 'string' ? accountBare.trim() : '';
}

/**
 * Accounts in other letters than Latin ones would all share one name, so theirs carries a hash.
 */
function snapshotFileName(account: string): string {
  const lower = account.toLowerCase();
  const name = lower.replace(FOREIGN_CHARACTERS, '_').slice(0, LONGEST_NAME);
  if (!lower.match(FOREIGN_CHARACTERS)) return `${name}.json`;
  const hash = createHash('sha256').update(lower).digest('hex').slice(0, 16);
  return `${name}-${hash}.json`;
}

/**
 * Older versions wrote through this name, and what they left there may be the only good copy. This
 * version's own temporary files are never needed: the client counts on nothing that wasn't answered.
 */
async function refuseInterruptedWrite(path: string): Promise<void> {
  if (await exists(`${path}.tmp`)) {
    throw new OmemoStoreError('OMEMO_STORE_RECOVERY_REQUIRED', 'interrupted snapshot write');
  }
}

/** Whether anything stands at the path, be it a link to nowhere. */
async function exists(path: string): Promise<boolean> {
  try {
    await lstat(path);
    return true;
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return false;
    throw error;
  }
}

async function readText(path: string): Promise<string | null> {
  try {
    return await patiently(() => readFile(path, 'utf8'));
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return null;
    throw error;
  }
}

function parseSnapshot(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new OmemoStoreError('OMEMO_STORE_INVALID', 'malformed snapshot JSON');
  }
}

async function fileMark(path: string): Promise<string> {
  const { ino, size, mtimeNs, ctimeNs } = await stat(path, { bigint: true });
  return [ino, size, mtimeNs, ctimeNs].join(' ');
}
