import type { CryptoWorkerOp, CryptoWorkerOps } from '../common/crypto-requests';
import { type OmemoSnapshot, snapshotHasIdentity } from '../common/omemo-snapshot';
import { hasManyKeys } from './keys-apart';
import type { SnapshotStore } from './snapshot-store';
import { createWorkerLife, type WorkerLife } from './worker-life';

/** How many operations may share one write of the key store. */
const MAX_BATCH = 300;

const CHANGES: ReadonlySet<CryptoWorkerOp> = new Set<CryptoWorkerOp>([
  'ensureIdentity',
  'getPublicBundle',
  'processPreKey',
  'encryptKey',
  'decryptKey',
  'decryptPayload',
  'removeSession',
  'putCachedPayloadKey',
]);

interface Entry {
  op: CryptoWorkerOp;
  args: object;
  resolve(result: unknown): void;
  reject(error: unknown): void;
}

/** Operations for one account that wait in a row; more may join until the last one has run. */
interface Batch {
  account: string;
  life: WorkerLife;
  entries: Entry[];
}

interface QueueNeeds {
  startWorker(): Worker;
  store: Pick<SnapshotStore, 'persistDurableNow'>;
  /** Loads an account's key store into the worker unless it is there already. */
  hydrate(account: string, life: WorkerLife): Promise<void>;
}

/**
 * Runs everything that concerns the crypto worker strictly one after the other. No result is given
 * out before the key store it belongs to is durable; operations that wait together share one write.
 */
export function createWorkerQueue({ startWorker, store, hydrate }: QueueNeeds) {
  let life = createWorkerLife(startWorker);
  let tail: Promise<unknown> = Promise.resolve();
  let openBatch: Batch | null = null;

  /** The worker's life for whatever is asked from now on. */
  function currentLife(): WorkerLife {
    if (life.isOver) life = createWorkerLife(startWorker);
    return life;
  }

  /** Runs a step when its turn comes, unless the worker has ended by then. */
  function runAlone<Result>(step: (life: WorkerLife) => Promise<Result>): Promise<Result> {
    const ownLife = currentLife();
    openBatch = null;
    const done = tail.then(() => {
      ownLife.check();
      return step(ownLife);
    });
    tail = done.catch(() => undefined);
    return done;
  }

  function perform<Op extends CryptoWorkerOp>(
    account: string,
    op: Op,
    args: CryptoWorkerOps[Op]['args'],
  ): Promise<CryptoWorkerOps[Op]['result']> {
    const batch = joinableBatch(account) ?? openNewBatch(account);
    return new Promise((resolve, reject) => {
      batch.entries.push({ op, args, resolve: resolve as Entry['resolve'], reject });
    });
  }

  function joinableBatch(account: string): Batch | null {
    const isJoinable =
      openBatch?.account === account &&
      !openBatch.life.isOver &&
      openBatch.entries.length < MAX_BATCH;
    return isJoinable ? openBatch : null;
  }

  function openNewBatch(account: string): Batch {
    const batch: Batch = { account, life: currentLife(), entries: [] };
    runAlone(() => runBatch(batch)).catch((error) => {
      if (openBatch === batch) openBatch = null;
      for (const { reject } of batch.entries) reject(error);
    });
    openBatch = batch;
    return batch;
  }

  async function runBatch(batch: Batch): Promise<void> {
    const { account, life, entries } = batch;
    await hydrate(account, life);
    const answered: (() => void)[] = [];
    let record: OmemoSnapshot | undefined;
    let isChanged = false;
    // The list grows while it is worked off.
    for (const entry of entries) {
      const snapshotLater = entry !== entries.at(-1);
      try {
        const result = await life.request(entry.op, { ...entry.args, snapshotLater });
        if (CHANGES.has(entry.op)) {
          isChanged = true;
          record = recordIn(result);
        }
        if (isChanged) answered.push(() => entry.resolve(result));
        else entry.resolve(result);
      } catch (error) {
        entry.reject(error);
      }
    }
    if (openBatch === batch) openBatch = null;
    if (isChanged) await commitSnapshot(account, life, record);
    for (const giveOut of answered) giveOut();
  }

  /** A worker whose state can't be kept is ended, and its state with it. */
  async function commitSnapshot(
    account: string,
    life: WorkerLife,
    record?: OmemoSnapshot,
  ): Promise<void> {
    const change = record ?? (await life.request('dumpSnapshot', { isChange: true }));
    const snapshot = hasManyKeys(change) ? await life.request('dumpSnapshot', {}) : change;
    life.check();
    let areKeysApart: boolean;
    try {
      areKeysApart = await store.persistDurableNow(account, snapshot);
    } catch (error) {
      life.end('OMEMO ratchet commit failed');
      throw error;
    }
    life.check();
    if (areKeysApart) await life.request('noteKeysApart', {});
  }

  return {
    perform,
    runAlone,
    commitSnapshot,
    end: (reason: string) => life.end(reason),
    isDead: () => life.isOver,
  };
}

function recordIn(result: unknown): OmemoSnapshot | undefined {
  if (snapshotHasIdentity(result)) return result;
  return (result as { snapshot?: OmemoSnapshot } | undefined)?.snapshot;
}
