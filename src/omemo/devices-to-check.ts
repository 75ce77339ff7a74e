import { create } from 'zustand';
import { perAccount } from '../chats/account';
import { type BareJid, bareJid } from '../common/jid';
import { ownValue } from '../common/record';
import { useSettings } from '../platform/settings';
import { deviceTrust, resolveDeviceTrust } from './trust';

interface PersonToCheck {
  jid: BareJid;
  why: 'new' | 'refused';
}

/** By bare JID: the devices that people have published, as far as this one has heard of them. */
const usePublished = create<Readonly<Record<string, readonly number[] | null>>>()(() => ({}));

/** Those of somebody's devices that have keys, as far as anybody has looked. */
function publishedOf(jid: BareJid): readonly number[] | undefined {
  const devices = ownValue(usePublished.getState(), jid);
  return devices?.filter((id) => !deviceTrust.isKeyless(jid, id));
}

/** Every device that anybody has published, as far as this one has heard. */
export function publishedDevices(): [owner: BareJid, deviceId: number][] {
  return Object.entries(usePublished.getState()).flatMap(([jid, ids]) =>
    (ids ?? []).map((id): [BareJid, number] => [bareJid(jid), id]),
  );
}

/** null: nothing is known any more. */
export function showPublishedDevices(jid: BareJid, deviceIds: readonly number[] | null): void {
  usePublished.setState({ [jid]: deviceIds });
}

/** Follows what the user decides about devices. */
export function useDeviceTrust(jid: BareJid, deviceId: number) {
  useTrustSettings();
  return resolveDeviceTrust(jid, deviceId, { recordUnknown: false });
}

/**
 * The first of these people who can't use every device in a conversation with the user: "new" until
 * a fingerprint has been compared, "refused" when none of the devices is trusted.
 */
export function usePersonToCheck(people: readonly BareJid[]): PersonToCheck | null {
  useTrustSettings();
  usePublished();
  for (const jid of people) {
    const devices = publishedOf(jid) ?? [];
    const decisions = devices.map((id) => resolveDeviceTrust(jid, id, { recordUnknown: false }));
    if (decisions.some(({ reason }) => reason === 'new_device')) return { jid, why: 'new' };
    const isRefused = decisions.length > 0 && !decisions.some(({ allowEncrypt }) => allowEncrypt);
    if (isRefused) return { jid, why: 'refused' };
  }
  return null;
}

/**
 * How many other devices the account had when this one came. They read along from the start, and one of
 * them could be anybody's who knows the password.
 */
export function useFirstOwnDevices(account: BareJid): number {
  useTrustSettings();
  usePublished();
  const isFirst = (id: number) =>
    resolveDeviceTrust(account, id, { recordUnknown: false }).level === 'blind';
  return publishedOf(account)?.filter(isFirst).length ?? 0;
}

/** Whether the user has been told of them. */
export const firstOwnDevicesSeen = perAccount(({ record }) =>
  record('orvanta.firstOwnDevicesSeen.v1:', (stored) => stored === true),
);

/** The user has sent these away, and they are still in the account. */
export function useRemovedOwnDevices(account: BareJid): readonly number[] {
  useTrustSettings();
  usePublished();
  const isAway = (id: number) =>
    resolveDeviceTrust(account, id, { recordUnknown: false }).reason === 'sent_away';
  return publishedOf(account)?.filter(isAway) ?? [];
}

/** Those of them that the user has been told of. */
export const removedOwnDevicesSeen = perAccount(({ record }) =>
  record('orvanta.removedOwnDevicesSeen.v1:', (stored): readonly unknown[] =>
    Array.isArray(stored) ? stored : [],
  ),
);

/** Those of the people who have never published a device, so that nothing can be sealed for them. */
export function usePeopleWithoutDevices(people: readonly BareJid[]): BareJid[] {
  usePublished();
  return people.filter(hasNoDevices);
}

export function hasNoDevices(jid: BareJid): boolean {
  return ownValue(usePublished.getState(), jid)?.length === 0;
}

/**
 * Tells, whenever it is asked, whether a device of somebody is kept out since: the user has decided against it,
 * or its owner has taken it off the list. What was kept out before hasn't been let in.
 */
export function followRefusals(jid: BareJid | null): () => boolean {
  if (!jid) return () => false;
  const refused = refusedDevices(jid);
  const isLetIn = (id: number) =>
    resolveDeviceTrust(jid, id, { recordUnknown: false }).allowEncrypt;
  const letIn = (publishedOf(jid) ?? []).filter(isLetIn);
  // One that has never sealed anything only turns out to be new, and nobody has talked with it.
  const isOut = (id: number) => !isLetIn(id) && deviceTrust.pinnedIdentity(jid, id) !== undefined;
  return () => letIn.some(isOut) || refusedDevices(jid).some((id) => !refused.includes(id));
}

export function hasRefusedDevice(jid: BareJid): boolean {
  return refusedDevices(jid).length > 0;
}

function refusedDevices(jid: BareJid): readonly number[] {
  const devices = publishedOf(jid) ?? [];
  return devices.filter((id) => {
    const { allowEncrypt, reason } = resolveDeviceTrust(jid, id, { recordUnknown: false });
    return !allowEncrypt && reason !== 'new_device' && reason !== 'sent_away';
  });
}

/** Whether no device of somebody waits for the user to look at it; false while nobody knows these. */
export function isEveryDeviceChecked(jid: BareJid): boolean {
  const devices = publishedOf(jid);
  const isChecked = (id: number) => {
    const { reason } = resolveDeviceTrust(jid, id, { recordUnknown: false });
    return reason === undefined || reason === 'sent_away';
  };
  return devices?.every(isChecked) ?? false;
}

function useTrustSettings(): void {
  useSettings(({ omemoDeviceTrust }) => omemoDeviceTrust);
  useSettings(({ omemoBlindTrust }) => omemoBlindTrust);
}
