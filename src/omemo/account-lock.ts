import { ACCOUNT_KEY_PREFIX } from './browser-copies';
import { KeysLocked } from './key-trouble';

/** Keeps other tabs of the browser away from an account's keys: two would ruin every session. */
export class BrowserAccountLock {
  private held: { account: string; release: () => void } | null = null;
  /** Grows with every release, so that a lock granted too late is given back at once. */
  private generation = 0;
  private lastRequest: Promise<void> = Promise.resolve();

  currentAccount(): string | null {
    return this.held?.account ?? null;
  }

  async acquire(jid: string, locks: LockManager | undefined): Promise<void> {
    const account = jid.toLowerCase();
    if (this.held?.account === account) return;
    await this.release();
    if (!locks) throw noLock();
    const { generation } = this;
    await new Promise<void>((resolve, reject) => {
      const hold = (lock: Lock | null) => {
        if (generation !== this.generation) {
          reject(new Error('OMEMO_BROWSER_LOCK_CANCELLED'));
          return undefined;
        }
        if (!lock) {
          reject(new KeysLocked('keys_in_other_tab', '', 'OMEMO_BROWSER_ACCOUNT_IN_USE'));
          return undefined;
        }
        resolve();
        return new Promise<void>((release) => {
          this.held = { account, release };
        });
      };
      this.lastRequest = locks
        .request(ACCOUNT_KEY_PREFIX + account, { mode: 'exclusive', ifAvailable: true }, hold)
        .catch(() => reject(noLock()));
    });
  }

  /** Resolves once another tab may take the lock. */
  release(): Promise<void> {
    this.generation++;
    this.held?.release();
    this.held = null;
    return this.lastRequest;
  }
}

function noLock(): KeysLocked {
  return new KeysLocked('keys_without_lock', '', 'OMEMO_BROWSER_LOCK_UNAVAILABLE');
}
