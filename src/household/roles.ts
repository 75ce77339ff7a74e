/*
 * Decides what a device may do, from a record of roles by device id in the store. The permission
 * table is the only source of rights, and `roleOf` turns a missing entry into a role before it is
 * consulted. An empty record is a state of its own, in which everybody is an owner, so the
 * functions here have to tell it from one that merely lacks an entry.
 */
import { ownValue } from '../common/record';
import { peers, persistRooms } from './absent';
import { DONE, ROLE_TOO_LOW, type RoomsResult, refusal } from './result';
import { roomsStore } from './store';
import type { RoomRole } from './types';

type Roles = Readonly<Record<string, RoomRole>>;
type RoomPermission = 'channels.manage' | 'password.set' | 'moderate' | 'roles.assign' | 'invite';
export type ModerationAction = 'mute' | 'deafen' | 'disconnect' | 'remove' | 'move';

export const ROLE_LABELS: Readonly<Record<RoomRole, string>> = {
  owner: 'Владелец',
  adult: 'Взрослый',
  child: 'Ребёнок',
  guest: 'Гость',
};

/**
 * Only an owner may give roles; an adult has all the other rights.
 */
const ROLE_PERMISSIONS: Readonly<Record<RoomRole, readonly RoomPermission[]>> = {
  owner: ['channels.manage', 'password.set', 'moderate', 'roles.assign', 'invite'],
  adult: ['channels.manage', 'password.set', 'moderate', 'invite'],
  child: ['invite'],
  guest: [],
};

/** Until the first role is given everybody is an owner, and then a guest without one. */
export function roleOf(roles: Roles, deviceId: string): RoomRole {
  return hasRoles(roles) ? (ownValue(roles, deviceId) ?? 'guest') : 'owner';
}

export function selfRole(): RoomRole {
  const { roles, deviceId } = roomsStore.getState();
  return roleOf(roles, deviceId);
}

export function hasRoomPermission(permission: RoomPermission): boolean {
  return ROLE_PERMISSIONS[selfRole()].includes(permission);
}

export function canModerate(roles: Roles, actor: string, target: string): boolean {
  if (actor === target) return false;
  if (!ROLE_PERMISSIONS[roleOf(roles, actor)].includes('moderate')) return false;
  // Without roles `roleOf` calls the target an owner too, so this exception is what makes
  // moderating possible at all then.
  return !hasRoles(roles) || roleOf(roles, target) !== 'owner';
}

/** null takes the role away. Whoever gives the first one becomes an owner. */
export async function assignRole(deviceId: string, role: RoomRole | null): Promise<RoomsResult> {
  if (!hasRoomPermission('roles.assign')) return ROLE_TOO_LOW;
  const { roles, deviceId: ownId } = roomsStore.getState();
  // As only owners get this far and can't step down, the giver remains one and the record never
  // becomes empty again through this function.
  if (deviceId === ownId && role !== 'owner') {
    return refusal('Владелец не может снять с себя роль.');
  }
  // Takes the old entry out, so that null needs no further step. With an empty record the caller
  // is entered first, even when the call only takes a role away; everybody else without an entry
  // becomes a guest by that.
  const { [deviceId]: _before, ...others } = hasRoles(roles)
    ? roles
    : { [ownId]: 'owner' as const };
  // Set before saving: if that fails, the role holds until the state is lost, and the caller gets
  // the message.
  roomsStore.setState({ roles: role ? { ...others, [deviceId]: role } : others });
  return persistRooms('Роли сменились, но не сохранились.');
}

/** Asks somebody's device for it; that obeys by itself. */
export function requestModeration(
  peerId: string,
  _action: ModerationAction,
  _channelId?: string,
): RoomsResult {
  const peer = peers.get(peerId);
  if (!peer) return refusal('Этого участника уже нет в каюте.');
  // The peer's id is only good for finding the peer; roles are looked up by its device.
  const { roles, deviceId } = roomsStore.getState();
  return canModerate(roles, deviceId, peer.deviceId) ? DONE : ROLE_TOO_LOW;
}

function hasRoles(roles: Roles): boolean {
  return Object.keys(roles).length > 0;
}
