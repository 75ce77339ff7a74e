import {
  isDeviceId,
  type OmemoSnapshot,
  type StoredKeyPair,
  type UsedPreKey,
} from '../common/omemo-snapshot';

/** More one-time keys than a household uses up between a backup and its return. */
const SKIPPED_PRE_KEYS = 1_000;
/** Other clients know larger ids by their last three bytes only. */
const MAX_PRE_KEY_ID = 2 ** 24 - 1;

/**
 * What may be used again of the keys in a backup. Sessions and one-time keys have gone on since, and
 * would seal with keys that are used up. They only still open what was written until the return.
 */
export function reusableKeys(backup: OmemoSnapshot): OmemoSnapshot {
  const { __seq, preKeyIds, usedPreKeys, nextPreKeyId, ...others } = backup;
  const restoredAt = Date.now();
  const kept = Object.entries(others)
    .filter(([key]) => !/^(pastSession|prekey):/.test(key))
    .map(([key, value]) => [key.replace(/^session:/, 'pastSession:'), value]);
  const published = (Array.isArray(preKeyIds) ? preKeyIds : []).flatMap((id): UsedPreKey[] => {
    const pair = backup[`prekey:${id}`];
    return pair ? [{ id, pair: pair as StoredKeyPair, baseKeys: [], usedAt: restoredAt }] : [];
  });
  const nextId = Number(nextPreKeyId) + SKIPPED_PRE_KEYS;
  const isUsable = Number.isSafeInteger(nextId) && nextId > 0 && nextId < MAX_PRE_KEY_ID / 2;
  return {
    ...Object.fromEntries(kept),
    usedPreKeys: [...(Array.isArray(usedPreKeys) ? usedPreKeys : []), ...published],
    nextPreKeyId: isUsable ? nextId : SKIPPED_PRE_KEYS,
    restoredAt,
  };
}

/** The bare JIDs of those with whom a key store has sessions. */
export function peopleWithSessions(snapshot: OmemoSnapshot): string[] {
  const people = Object.keys(snapshot).flatMap((key) => {
    const [, jid, deviceId] = /^session:(.+)\.(\d+)$/.exec(key) ?? [];
    return jid && isDeviceId(Number(deviceId)) ? jid : [];
  });
  return [...new Set(people)];
}
