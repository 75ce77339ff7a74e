import { findContact, isRoom } from '../chats/contact-list';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { catchUpArchive } from '../messaging/archive/catch-up';
import { settleFutureTimes } from '../messaging/archive/future-times';
import { onLocalHistoryReady } from '../messaging/archive/history';
import {
  applyPendingDisplayedSync,
  fetchDisplayedSync,
} from '../messaging/receiving/displayed-sync';
import { goOnOpening } from '../messaging/receiving/open-locked';
import { repeatReceipts } from '../messaging/receiving/receipts';
import { loadBookmarksAndJoin } from '../messaging/rooms/autojoin';
import { followInvitations } from '../messaging/rooms/invitations';
import { announceNickColor } from '../messaging/rooms/join';
import { forgetLostFiles } from '../messaging/sending/own-files';
import { omemoManager } from '../omemo/manager';
import { deviceTrust } from '../omemo/trust';
import { askPersistentStorage } from '../platform/persistent-storage';
import { compareClocks } from '../session/compare-clocks';
import { installPushWake } from '../session/connection';
import type { OnlineSession, SessionPlan } from '../session/plan';
import { announcePresence, enableCarbons } from '../session/presence';
import { loadRoster } from '../session/roster';
import { wireBackButton } from '../ui/shell/back';

/**
 * What happens when a session comes online, one step after the other. The list of people comes
 * before the first presence, because the server answers that one with who is there, and nobody can
 * be shown online who is not on the list yet.
 */
export const ONLINE_STEPS: SessionPlan['online'] = [
  startEncryption,
  wireBackButton,
  installPushWake,
  // Not awaited: some browsers ask the user first.
  () => void askPersistentStorage(),
  // The answer comes before the list of people does.
  () => void compareClocks().then(settleFutureTimes),
  loadRoster,
  followInvitations,
  forgetStrangers,
  repeatReceipts,
  announcePresence,
  enableCarbons,
  catchUpArchive,
  () => void onLocalHistoryReady(applyPendingDisplayedSync),
  fetchDisplayedSync,
  loadBookmarksAndJoin,
  goOnOpening,
  forgetLostFiles,
];

/**
 * The first step, because the presence brings the messages that have waited. They wait for the keys,
 * and nothing else does.
 */
function startEncryption({ jid }: OnlineSession): void {
  // The manager logs a failure, tells the user and tries again. Rooms that were entered before there
  // were keys hear of this device again: what the others have written may wait for its first ones.
  omemoManager.init(jid).then(announceNickColor, () => {});
}

/** Others may have filled the settings with devices of people whom nobody here knows. */
function forgetStrangers({ jid }: OnlineSession): void {
  const { contacts } = useSession.getState();
  deviceTrust.forgetStrangers((owner) => {
    const contact = findContact(contacts, owner);
    return owner === bareJid(jid) || (contact !== undefined && !isRoom(contact));
  });
}
