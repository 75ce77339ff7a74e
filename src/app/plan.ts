import { unlockAlerts } from '../alerts/unlock';
import { cabinRobotRelay } from '../cabins/computer-sound/robot';
import { movedCatalog } from '../cabins/directory/catalog';
import { cabinDirectory } from '../cabins/directory/directory';
import { dropLeftCabin } from '../cabins/directory/forget';
import { dropSeenNotice } from '../cabins/directory/invite-notices';
import { takeMuteRequest } from '../cabins/directory/moderation';
import { compareNewNames, exchangeNames, takeCabinName } from '../cabins/directory/own-devices';
import {
  followCabinInvites,
  handleEncryptedRoomInvite,
} from '../cabins/directory/received-invites';
import { noteClosed } from '../cabins/directory/upkeep';
import { handleWatchStanza } from '../cabins/film/take-film';
import { takeMusic } from '../cabins/music/take-music';
import { cabinsPlan } from '../cabins/plan';
import { musicRoomManager } from '../cabins/session/manager';
import { visitCabin } from '../cabins/ui/visit-cabin';
import { callController } from '../calls/controller';
import { forgetCabinPeople } from '../calls/group/cabin-state';
import { roomCallManager } from '../calls/group/manager';
import { callPresenceChildren, noteCallPresence } from '../calls/group/presence';
import { explainLockedCall, forgetLockedCall } from '../calls/locked-call';
import { findContact, isRoom } from '../chats/contact-list';
import { movedReading } from '../chats/moved-reading';
import { chatsPlan } from '../chats/plan';
import { useSession } from '../chats/store';
import { type BareJid, bareJid } from '../common/jid';
import { announceLinkCard, refuseVisitsOf } from '../link/cards';
import { endLinkSession } from '../link/link';
import { takeLinkControl } from '../link/receive';
import { forgetGeoFriend } from '../location/choice';
import { takeGeoControl } from '../location/receive';
import { endGeoSharing } from '../location/session';
import { endLiveSharing } from '../location/sharing';
import { takeArchiveResult } from '../messaging/archive/archive-query';
import { catchUpArchive, noteRoomsRead } from '../messaging/archive/catch-up';
import { settleFutureTimes } from '../messaging/archive/future-times';
import {
  deleteChatHistory,
  flushLocalHistoryNow,
  onLocalHistoryReady,
} from '../messaging/archive/history';
import { noteFirstConnection } from '../messaging/archive/sync-point';
import { forgetKeptFiles, keptFilesSettled } from '../messaging/files/kept-files';
import { messagingPlan } from '../messaging/plan';
import {
  applyPendingDisplayedSync,
  fetchDisplayedSync,
  handleDisplayedSyncEvent,
} from '../messaging/receiving/displayed-sync';
import { receiveHeldMessage } from '../messaging/receiving/held-message';
import { takeChatMessage } from '../messaging/receiving/incoming';
import { goOnOpening, openApproved, openKeyless } from '../messaging/receiving/open-locked';
import { repeatReads } from '../messaging/receiving/read-here';
import { repeatReceipts } from '../messaging/receiving/receipts';
import { answerRequests } from '../messaging/recovery/answer';
import { askAgain } from '../messaging/recovery/ask';
import { loadBookmarksAndJoin, takeNotedRoom } from '../messaging/rooms/autojoin';
import { removeBookmark } from '../messaging/rooms/bookmarks';
import { followInvitations } from '../messaging/rooms/invitations';
import { announceNickColor, quitRoom } from '../messaging/rooms/join';
import { takeLeftRoom } from '../messaging/rooms/left-elsewhere';
import { takeBeforeEntering, takeRepeatedChange } from '../messaging/rooms/missed';
import { handleMucPresence, takeRoomNews } from '../messaging/rooms/presence';
import { resetMucSendReady } from '../messaging/rooms/standing';
import { textOutbox } from '../messaging/sending/outbox';
import {
  filesKept,
  forgetLostFiles,
  revokeBlobUrl,
  revokeBlobUrls,
} from '../messaging/sending/own-files';
import { failQueuedTexts } from '../messaging/sending/send';
import { forgetSendProgress } from '../messaging/sending/send-progress';
import { handleTransferStanza } from '../messaging/transfer/receive-history';
import { notesSaved } from '../notes/notes-store';
import { omemoManager } from '../omemo/manager';
import { movedFirstDevices, movedRefusals } from '../omemo/moved-refusals';
import { omemoPlan } from '../omemo/plan';
import { deviceTrust } from '../omemo/trust';
import { cryptoWorker } from '../omemo/worker-client';
import { noteXmppAlive } from '../platform/background';
import { flushDelayedWrites } from '../platform/delayed-write';
import { askPersistentStorage } from '../platform/persistent-storage';
import { syncRadarAccount } from '../platform/radar';
import { useSettings } from '../platform/settings';
import { forgetBinding } from '../services/relay/binding';
import { compareClocks } from '../session/compare-clocks';
import { closeBeforeQuit, installPushWake } from '../session/connection';
import { type OnlineSession, sessionPlan } from '../session/plan';
import { announcePresence, enableCarbons } from '../session/presence';
import { disableServerPush, takePushConfirmation } from '../session/push/registration';
import { dropPushAddress, initPush } from '../session/push/start';
import { loadRoster, takeAvailability, takeSubscriptionPresence } from '../session/roster';
import {
  keepLockedWord,
  noteLostDevice,
  openLockedWords,
  repeatLostDevices,
  takeLostDevice,
  tellOfLostDevices,
} from '../signals/lost-device';
import { sealedCallRequest, signalsPlan, takeSealedControl } from '../signals/routes';
import { clearAllChatDrafts } from '../ui/composer/drafts';
import { wireBackButton } from '../ui/shell/back';
import { leaveCalls } from './leave-calls';
import { phoneAsked, preparePhone } from './phone-start';

const LINK_GOODBYE_MS = 1_500;

/**
 * Everything that has to happen in an order across features: for each event one list. A folder
 * tells of its events and knows nobody who listens; whoever has a part in one stands here.
 */
export function fillPlan(): void {
  Object.assign(sessionPlan, {
    /**
     * The list of people comes before the first presence, because the server answers that one with
     * who is there, and nobody can be shown online who is not on the list yet.
     */
    online: [
      // First, because the presence brings the messages that have waited. They wait for the keys,
      // and nothing else does.
      startEncryption,
      unlockAlerts,
      preparePhone,
      wireBackButton,
      installPushWake,
      // Not awaited: a phone asks its user first, and has other questions before this one.
      () => void phoneAsked().then(initPush),
      // Not awaited: some browsers ask the user first.
      () => void askPersistentStorage(),
      ({ jid }: OnlineSession) => void syncRadarAccount(bareJid(jid)),
      // The answer comes before the list of people does.
      () => void compareClocks().then(settleFutureTimes),
      loadRoster,
      followInvitations,
      followCabinInvites,
      forgetStrangers,
      repeatReceipts,
      noteFirstConnection,
      announcePresence,
      enableCarbons,
      // Before the archive, which may take long: people may be talking there.
      () => void cabinDirectory.refresh(),
      catchUpArchive,
      tellOfLostDevices,
      () => void onLocalHistoryReady(applyPendingDisplayedSync),
      fetchDisplayedSync,
      loadBookmarksAndJoin,
      noteRoomsRead,
      repeatReads,
      goOnOpening,
      // Not awaited: it has to wait for all that was missed.
      () => void answerRequests(),
      forgetLostFiles,
      () => void compareNewNames(),
      // Not awaited, and last: chats come first.
      () => void announceLinkCard(),
    ],
    connectionEnd: [resetMucSendReady, forgetCabinPeople],
    noteAlive: [noteXmppAlive],
    // The line is still there for goodbyes; the connection and the stores go last.
    accountReset: [
      disableServerPush,
      leaveLink,
      leaveCalls,
      leaveMaps,
      omemoManager.forgetLogin,
      forgetSendProgress,
      revokeBlobUrls,
    ],
    goodbye: [leaveLink, leaveCalls, leaveMaps],
    logout: [dropPushAddress, failQueuedTexts, clearAllChatDrafts, forgetBinding],
    peopleChanged: [tellOfLostDevices],
    personRemoved: [refuseVisitsOf, forgetGeoFriend],

    // Who is offered an incoming stanza; the first that takes it ends the matter.
    presence: [handleMucPresence, takeSubscriptionPresence, takeAvailability],
    message: [
      takeArchiveResult,
      omemoManager.handlePubsubEvent,
      handleDisplayedSyncEvent,
      handleTransferStanza,
      takePushConfirmation,
      takeSealedControl,
      handleWatchStanza,
      takeRoomNews,
      takeNotedRoom,
      takeLeftRoom,
      takeBeforeEntering,
      takeRepeatedChange,
      takeChatMessage,
    ],
    requests: [sealedCallRequest],
  } satisfies Partial<typeof sessionPlan>);

  Object.assign(signalsPlan, {
    controls: {
      call: callController.handleMessage,
      music: takeMusic,
      moderation: takeMuteRequest,
      geo: takeGeoControl,
      cabins: takeCabinName,
      link: takeLinkControl,
      devices: takeLostDevice,
    },
    calls: [
      cabinRobotRelay.handleIq,
      musicRoomManager.handleIq,
      roomCallManager.handleIq,
      callController.handleIq,
    ],
    unopened: [explainLockedCall, keepLockedWord],
  } satisfies typeof signalsPlan);

  Object.assign(messagingPlan, {
    ownPresence: [callPresenceChildren],
    occupantPresence: [noteCallPresence],
    roomEnding: [leaveCallIn],
    missedNews: [takeSealedControl],
    sealedInvitation: [handleEncryptedRoomInvite],
    readElsewhere: [dropSeenNotice],
    movedRecords: {
      cabins: movedCatalog,
      refusals: movedRefusals,
      firstDevices: movedFirstDevices,
      reading: movedReading,
    },
  } satisfies typeof messagingPlan);

  Object.assign(cabinsPlan, {
    cabinWanted: [visitCabin],
    cabinClosed: [noteClosed],
  } satisfies typeof cabinsPlan);

  Object.assign(chatsPlan, {
    roomLeft: [quitRoom, removeBookmark, dropLeftCabin],
    chatEmptied: [forgetKeptFiles, (chat) => textOutbox().dropChat(chat), deleteChatHistory],
    messageDeleted: [(id) => textOutbox().drop(id), revokeBlobUrl],
    fileDeleted: [forgetKeptFiles],
    ownMessageNamed: [(id) => textOutbox().noteArrived(id)],
    occupantsNamed: [omemoManager.retryPendingMucDecrypt],
  } satisfies typeof chatsPlan);

  Object.assign(omemoPlan, {
    keysReady: [openKeyless],
    readerAppeared: [() => textOutbox().hurry(), tellOfLostDevices],
    trustChanged: [
      openLockedWords,
      repeatLostDevices,
      forgetLockedCall,
      () => textOutbox().hurry(),
      openApproved,
      roomCallManager.noteTrust,
      cabinRobotRelay.noteTrust,
      musicRoomManager.noteTrust,
      exchangeNames,
      // What such a device has said of itself wasn't heard until now.
      () => void announceLinkCard(true),
    ],
    deviceSentAway: [noteLostDevice],
    sessionRepaired: [askAgain],
    senderNamed: [receiveHeldMessage],
  } satisfies typeof omemoPlan);
}

/**
 * What is written before the host ends, side by side. The host waits 4 s at most, so each line must
 * only finish what is pending.
 */
export const BEFORE_QUIT: readonly (() => unknown)[] = [
  () => useSettings.flush(),
  () => cryptoWorker.flushOmemoNow(),
  flushLocalHistoryNow,
  flushDelayedWrites,
  filesKept,
  keptFilesSettled,
  notesSaved,
  () => Promise.all([leaveLink(), leaveCalls(), leaveMaps()]).then(closeBeforeQuit),
];

/** No visitor stays behind; the goodbye doesn't wait for a slow line. */
async function leaveLink(): Promise<void> {
  const limit = new Promise((resolve) => setTimeout(resolve, LINK_GOODBYE_MS));
  await Promise.race([endLinkSession(), limit]);
}

async function leaveCallIn(room: BareJid): Promise<void> {
  const { activeRoom, joiningRoom } = roomCallManager;
  if (room === activeRoom || room === joiningRoom) await roomCallManager.leave();
}

/** Nobody sees the user stand where they were last. */
async function leaveMaps(): Promise<void> {
  await Promise.all([endGeoSharing(), endLiveSharing()]);
}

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
