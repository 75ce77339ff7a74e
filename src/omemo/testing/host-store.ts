import { installSubstitutes } from '../../bridge/bridge';
import type { OmemoSnapshot } from '../../common/omemo-snapshot';
import { createIndexedTable } from '../../platform/indexed-table';

/** A host that keeps key stores in memory and fails on demand. */
export function installHostStore() {
  const host = {
    files: new Map<string, OmemoSnapshot>(),
    saves: [] as { account: string; snapshot: OmemoSnapshot }[],
    failures: 0,
    /** Why nothing can be read, nor written over it. */
    refusal: null as string | null,
  };
  installSubstitutes({
    async omemoLoad(account) {
      if (host.refusal) return { ok: false, snapshot: null, error: host.refusal };
      return { ok: true, snapshot: structuredClone(host.files.get(account)) ?? null };
    },
    async omemoSave(account, snapshot) {
      if (host.refusal) return { ok: false, error: host.refusal };
      if (host.failures > 0) {
        host.failures--;
        return { ok: false, error: 'disk full' };
      }
      host.files.set(account, structuredClone(snapshot));
      host.saves.push({ account, snapshot });
      return { ok: true, path: `${account}.json`, bytes: 1 };
    },
    async omemoSetAside(account) {
      host.refusal = null;
      host.files.delete(account);
      return { ok: true };
    },
  });
  return host;
}

/** The browser build: no host keeps anything. */
export function removeHostStore(): void {
  installSubstitutes({});
}

/** Loses the copy that the page itself keeps of an account's keys. */
export function loseKeyCopy(account: string): Promise<void> {
  return createIndexedTable('ruredazidar-omemo', 'snap').delete(account);
}
