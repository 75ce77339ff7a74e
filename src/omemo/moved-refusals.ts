import { currentAccount } from '../chats/account';
import { useSession } from '../chats/store';
import type { BareJid } from '../common/jid';
import { ownValue } from '../common/record';
import { useSettings } from '../platform/settings';
import { ownerOf } from './trust';

/**
 * Which devices the user has kept out, for another device that takes over the keys: it would meet them
 * as the first ones of their owners. Whom to trust is in no file, because anybody can make one.
 */
export const movedRefusals = {
  async read() {
    const refused = Object.entries(useSettings.getState().omemoDeviceTrust).flatMap(
      ([key, level]) => (level === 'untrusted' && isKnown(ownerOf(key)) ? [key] : []),
    );
    return refused.length > 0 ? refused : undefined;
  },

  async restore(moved: unknown): Promise<void> {
    const { omemoDeviceTrust: known, patch } = useSettings.getState();
    const refused = (Array.isArray(moved) ? moved : []).filter(
      // What has been compared here counts more.
      (key) => typeof key === 'string' && ownerOf(key) && ownValue(known, key) !== 'verified',
    );
    if (refused.length === 0) return;
    const levels = Object.fromEntries(refused.map((key) => [key, 'untrusted' as const]));
    patch({ omemoDeviceTrust: { ...known, ...levels } });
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
