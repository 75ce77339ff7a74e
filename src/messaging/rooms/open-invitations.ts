/*
 * Holds in memory the invitations that wait for an answer, at most one for each room. Adding
 * replaces and appends, while reading filters by the room's standing, so an entry can be stored
 * and yet not be returned.
 */
import { create } from 'zustand';
import { whileLoggedIn } from '../../chats/account';
import { type BareJid, jidLocal } from '../../common/jid';
import { cutText, givenName } from '../../common/text';
import type { Invitation } from './kept-invitations';
import { absenceFrom, useRoomStandings } from './standing';

const MAX_NAME_LENGTH = 80;

/** An invitation that the user has to answer. */
export interface OpenInvitation extends Invitation {
  /** Of the room. */
  name: string;
}

const useStore = create<{ list: readonly OpenInvitation[] }>()(() => ({ list: [] }));

whileLoggedIn(() => () => useStore.setState({ list: [] }));

/** Without those that were accepted on another device. */
export function openInvitations(): readonly OpenInvitation[] {
  return useStore.getState().list.filter(({ room }) => absenceFrom(room) !== null);
}

export function useOpenInvitations(): readonly OpenInvitation[] {
  // Both results are ignored: the calls subscribe the component, because the list below depends on
  // both stores.
  useStore();
  useRoomStandings();
  return openInvitations();
}

export function addOpenInvitation(invitation: OpenInvitation): void {
  // A repeated invitation replaces the one for the same room and moves to the end.
  removeOpenInvitation(invitation.room);
  // Falls back to the address when no name is left.
  const name = givenName(cutText(invitation.name, MAX_NAME_LENGTH)) || jidLocal(invitation.room);
  useStore.setState(({ list }) => ({ list: [...list, { ...invitation, name }] }));
}

export function removeOpenInvitation(room: BareJid): void {
  useStore.setState(({ list }) => ({ list: list.filter((open) => open.room !== room) }));
}
