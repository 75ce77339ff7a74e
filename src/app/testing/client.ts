// For tests only: one whole client. Each page that imports this runs its own.

import { getBridge } from '../../bridge/bridge';
import { inviteToRoom as inviteToCabin, revokeRoomAccess } from '../../cabins/directory/access';
import { rememberRoom } from '../../cabins/directory/catalog';
import { createMusicRoom } from '../../cabins/directory/create-room';
import { cabinDirectory } from '../../cabins/directory/directory';
import { kickFromCabin, sendMuteRequest } from '../../cabins/directory/moderation';
import { cabinName, knownCabins } from '../../cabins/directory/names';
import { renameCabin } from '../../cabins/directory/own-devices';
import { enterCabin } from '../../cabins/directory/rooms';
import { useCabins } from '../../cabins/directory/state';
import { useMusic } from '../../cabins/music/store';
import { encodeMusicMessage } from '../../cabins/music/wire';
import { useScreens } from '../../cabins/screen/state';
import { musicRoomManager } from '../../cabins/session/manager';
import { useOpenCabin, useSpeakers } from '../../cabins/session/state';
import { callController } from '../../calls/controller';
import { useCabin } from '../../calls/group/cabin-state';
import { roomCallManager } from '../../calls/group/manager';
import { currentAccount } from '../../chats/account';
import { findContact } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import type { ChatMessage, Contact } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { useQuestion } from '../../kit/question';
import { useLinkBook } from '../../link/book';
import { announceLinkCard } from '../../link/cards';
import * as desk from '../../link/desk-actions';
import { getLinkDeskId } from '../../link/desk-id';
import * as link from '../../link/link';
import { setLinkPin } from '../../link/own-pin';
import { useDeskState, useLinkSession } from '../../link/state';
import { usePeoplePins } from '../../location/state';
import { measureAmplitude } from '../../media/peer/level';
import { Peer } from '../../media/peer/peer';
import { initLocalHistory } from '../../messaging/archive/history';
import { recoverWhileOpen } from '../../messaging/recovery/ask';
import { createMucRoom } from '../../messaging/rooms/create';
import {
  acceptInvitation,
  callBack,
  declineInvitation,
  inviteToRoom,
  removeFromRoom,
} from '../../messaging/rooms/invitations';
import { openInvitations } from '../../messaging/rooms/open-invitations';
import { absenceFrom, isMucSendReady } from '../../messaging/rooms/standing';
import {
  correctMessage,
  moderateMessage,
  retractMessage,
} from '../../messaging/sending/message-actions';
import { blobUrlFor } from '../../messaging/sending/own-files';
import { sendChatMessage } from '../../messaging/sending/send';
import { sendFileMessage } from '../../messaging/sending/send-file';
import { useUploads } from '../../messaging/sending/uploads';
import { resolveBackupGate, useBackupGate } from '../../omemo/backup-gate';
import { hasNoDevices } from '../../omemo/devices-to-check';
import { omemoManager } from '../../omemo/manager';
import { saveRoomRecipients } from '../../omemo/room-recipients';
import { setDeviceTrust } from '../../omemo/trust';
import { cryptoWorker } from '../../omemo/worker-client';
import { useSettings } from '../../platform/settings';
import { connectXmpp, disconnectXmpp } from '../../session/connection';
import { acceptSubRequest, addContact } from '../../session/roster';
import { keepContactList } from '../../session/stored-contacts';
import type { TestAccount } from '../../session/testing';
import { signalsPlan } from '../../signals/routes';
import { deferCallSignalReply, sendControl, sendSealedCallIq } from '../../signals/sealing';
import { fillPlan } from '../plan';

const START_LIMIT_MS = 40_000;

export {
  absenceFrom,
  acceptInvitation,
  acceptSubRequest,
  addContact,
  announceLinkCard,
  blobUrlFor,
  cabinDirectory,
  cabinName,
  callBack,
  callController,
  correctMessage,
  createMucRoom,
  createMusicRoom,
  currentAccount,
  declineInvitation,
  deferCallSignalReply,
  desk,
  encodeMusicMessage,
  enterCabin,
  getLinkDeskId,
  hasNoDevices,
  inviteToCabin,
  inviteToRoom,
  isMucSendReady,
  kickFromCabin,
  knownCabins,
  link,
  measureAmplitude,
  moderateMessage,
  musicRoomManager,
  omemoManager,
  openInvitations,
  Peer,
  recoverWhileOpen,
  rememberRoom,
  removeFromRoom,
  renameCabin,
  retractMessage,
  revokeRoomAccess,
  roomCallManager,
  sendChatMessage,
  sendControl,
  sendFileMessage,
  sendMuteRequest,
  sendSealedCallIq,
  setLinkPin,
  signalsPlan,
  useCabin,
  useCabins,
  useDeskState,
  useLinkBook,
  useLinkSession,
  useMusic,
  useOpenCabin,
  usePeoplePins,
  useScreens,
  useSettings,
  useSpeakers,
  useUploads,
};

/** Begins as the application does. */
export function startClient(): void {
  fillPlan();
  initLocalHistory();
  keepContactList();
}

/** This device passes for a Windows computer. */
export function becomeComputer(): void {
  Object.assign(getBridge(), { platform: 'win32' });
}

/** Resolves when messages can be sent. A new device starts with new keys. */
export async function logIn(account: TestAccount): Promise<void> {
  useSettings.setState({ xmppWsUrl: account.wsUrl });
  await connectXmpp(account);
  const deadline = Date.now() + START_LIMIT_MS;
  while (!omemoManager.canEncrypt()) {
    if (Date.now() > deadline) throw new Error('no keys');
    if (useBackupGate.getState().gate) resolveBackupGate('new');
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

export const leave = disconnectXmpp;

export function messagesWith({ jid }: { jid: BareJid }): readonly ChatMessage[] {
  return useSession.getState().messagesWith(jid);
}

export function contactOf(jid: string): Contact | undefined {
  return findContact(useSession.getState().contacts, jid);
}

/** The user deletes the chat, which means leaving it. */
export function deleteChat(jid: BareJid): void {
  useSession.getState().removeChatLocal(jid);
}

/** The user has looked at the people of a room and knows them all. */
export function approveMembers(room: BareJid): void {
  const members = useSession.getState().getMucMemberBareJids(room);
  saveRoomRecipients(currentAccount().jid, room, members);
}

/** As if this device had come back with older keys. */
export async function loseSessions(jid: BareJid): Promise<void> {
  const { jid: account } = currentAccount();
  for (const { deviceId } of await cryptoWorker.workerGetPinnedIdentities(account, jid)) {
    await cryptoWorker.workerRemoveSession(account, jid, deviceId);
  }
}

/** The user has compared the fingerprints of all devices of somebody. */
export async function approveDevices(jid: BareJid): Promise<void> {
  for (const { deviceId } of await omemoManager.listContactDevices(jid)) {
    setDeviceTrust(jid, deviceId, 'verified');
  }
}

/** Who asks to become a contact. */
export const requests = (): readonly string[] => useSession.getState().subRequests;

/** What lies over this client's page; a press leads where it says. */
export function toasts(): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>('.toast:not(.out) .toast-text')];
}

export function unreadOf({ jid }: { jid: string }): number {
  return contactOf(jid)?.unread ?? 0;
}

export const question = (): string | undefined => useQuestion.getState().question?.text;

export function answerQuestion(isYes: boolean): void {
  useQuestion.getState().question?.answer(isYes);
}
