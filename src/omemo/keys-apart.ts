import type { OmemoSnapshot } from '../common/omemo-snapshot';
import { isRecord } from '../common/record';
import { appLog } from '../platform/log';
import { readPayloadKeys, writePayloadKeys } from './browser-copies';

/** So many payload keys are written with every change. */
const MOST_TOGETHER = 500;

export function hasManyKeys(snapshot: OmemoSnapshot): boolean {
  return orderIn(snapshot).length > MOST_TOGETHER;
}

/**
 * Nearly all of a key store are payload keys, thousands of them, and none ever changes. So they are
 * stored on their own once they are many, and the record goes on with those that come after. Gives
 * what is left to store: the record itself when there are few, or no place for them.
 *
 * They are stored first. A crash in between leaves some in both places, and none in neither. Sessions
 * stay together in the record, so whoever reads only that, as older versions do, has the newest.
 */
export async function putKeysApart(
  account: string,
  snapshot: OmemoSnapshot,
): Promise<OmemoSnapshot> {
  const { keycache, keycacheIds, keycacheOrder, ...others } = snapshot;
  if (snapshot.hasKeysApart || !hasManyKeys(snapshot)) return snapshot;
  const isStored = await writePayloadKeys(account, { keycache, keycacheIds, keycacheOrder });
  return isStored ? { ...others, hasKeysApart: true } : snapshot;
}

/** The whole record again. While the others can't be read it goes on naming them. */
export async function withKeysApart(
  account: string,
  snapshot: OmemoSnapshot,
): Promise<OmemoSnapshot> {
  const { hasKeysApart, ...record } = snapshot;
  if (!hasKeysApart) return snapshot;
  let apart: unknown;
  try {
    apart = await readPayloadKeys(account);
  } catch (error) {
    appLog.error('omemo', 'payload keys not read', { account, error });
    return snapshot;
  }
  if (!isRecord(apart)) return record;
  const { keycache, keycacheIds } = apart as OmemoSnapshot;
  return {
    ...record,
    keycache: { ...keycache, ...record.keycache },
    keycacheIds: { ...keycacheIds, ...record.keycacheIds },
    keycacheOrder: [...new Set([...orderIn(apart), ...orderIn(record)])],
  };
}

function orderIn({ keycacheOrder }: OmemoSnapshot): readonly string[] {
  return Array.isArray(keycacheOrder) ? keycacheOrder : [];
}
