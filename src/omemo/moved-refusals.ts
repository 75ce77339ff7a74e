import { currentAccount } from '../chats/account';
import { useSession } from '../chats/store';
import type { BareJid } from '../common/jid';
import { publishedDevices } from './devices-to-check';
import { omemoManager } from './manager';
import { deviceTrust } from './trust';

/**
 * Which devices the user has kept out, for another device that takes over the keys: it would meet them
 * as the first ones of their owners. No file lets anybody in, because anybody can make one.
 */
export const movedRefusals = {
  async read() {
    const refused = deviceTrust.refusals(isKnown, publishedDevices());
    return refused.length > 0 ? refused : undefined;
  },

  async restore(moved: unknown): Promise<void> {
    const keys = Array.isArray(moved) ? moved : [];
    deviceTrust.refuse(keys.filter((key) => typeof key === 'string'));
  },
};

/**
 * Who was there when the file was made. Devices that have come since would be met as first ones, too, and
 * one of them may be a stranger's.
 */
export const movedFirstDevices = {
  async read() {
    const thisDevice = omemoManager.getDeviceId() ?? 0;
    return deviceTrust.firstDevices(isKnown, [currentAccount().jid, thisDevice]);
  },

  async restore(moved: unknown): Promise<void> {
    const keys = Array.isArray(moved) ? moved : [];
    deviceTrust.keepToFirst(keys.filter((key) => typeof key === 'string'));
  },
};

/** People who share a computer don't share whom they know. */
function isKnown(owner: BareJid): boolean {
  const { contacts } = useSession.getState();
  return (
    owner === currentAccount().jid ||
    contacts.some(
      ({ jid, mucMembers = [] }) => jid === owner || mucMembers.some((one) => one.jid === owner),
    )
  );
}
