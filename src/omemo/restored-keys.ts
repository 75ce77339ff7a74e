import { isDeviceId, type OmemoSnapshot } from '../common/omemo-snapshot';

/** More one-time keys than a household uses up between a backup and its return. */
const SKIPPED_PRE_KEYS = 1_000;
/** Other clients know larger ids by their last three bytes only. */
const MAX_PRE_KEY_ID = 2 ** 24 - 1;

/**
 * What may be used again of the keys in a backup. Sessions and one-time keys have gone on since: old
 * ones would seal with keys that are used up, and open old messages a second time.
 */
export function reusableKeys(backup: OmemoSnapshot): OmemoSnapshot {
  const { __seq, preKeyIds, usedPreKeys, nextPreKeyId, ...others } = backup;
  const kept = Object.entries(others).filter(([key]) => !/^(session|prekey):/.test(key));
  const nextId = Number(nextPreKeyId) + SKIPPED_PRE_KEYS;
  const isUsable = Number.isSafeInteger(nextId) && nextId > 0 && nextId < MAX_PRE_KEY_ID / 2;
  return { ...Object.fromEntries(kept), nextPreKeyId: isUsable ? nextId : SKIPPED_PRE_KEYS };
}

/** The bare JIDs of those with whom a key store has sessions. */
export function peopleWithSessions(snapshot: OmemoSnapshot): string[] {
  const people = Object.keys(snapshot).flatMap((key) => {
    const [, jid, deviceId] = /^session:(.+)\.(\d+)$/.exec(key) ?? [];
    return jid && isDeviceId(Number(deviceId)) ? jid : [];
  });
  return [...new Set(people)];
}
