/*
 * Changes the list of cabins, and the names of the user and the household, in the rooms store.
 * Where a role is needed it is checked first, then the input is cut to its limits, and only then
 * is anything written, so a refusal leaves the store as it was. The helpers at the end find, add
 * and replace cabins by building new arrays. Work on the open cabin reaches further: deleting it
 * leaves it first, and a new quality calls for the camera again.
 */
import { cutText, oneLine } from '../common/text';
import { persistRooms, startCamera } from './absent';
import { leaveRoom } from './leave';
import { updateRooms } from './people';
import { DONE, ROLE_TOO_LOW, type RoomsResult, refusal } from './result';
import { hasRoomPermission, selfRole } from './roles';
import { newRoomsId, roomsStore } from './store';
import type { ChannelKind, RoomsChannel } from './types';

const MAX_CUSTOM_CHANNELS = 20;
const MOST_PEOPLE = 99;
const LONGEST_NAME = 40;
const LONGEST_STATUS = 80;
const LONGEST_HOUSEHOLD_NAME = 60;
const TOO_MANY = refusal(`Не больше ${MAX_CUSTOM_CHANNELS} своих кают.`);
const UNKNOWN = refusal('Такой каюты нет.');

type ChannelPatch = Partial<Omit<RoomsChannel, 'id' | 'custom'>>;

export async function createChannel(name: string, kind: ChannelKind): Promise<RoomsResult> {
  if (!hasRoomPermission('channels.manage')) return ROLE_TOO_LOW;
  const given = cutName(name);
  if (!given) return refusal('Назовите каюту.');
  if (!addChannel({ name: given, kind, limit: 0, quality: '720p' })) return TOO_MANY;
  return persistRooms('Каюта создана, но хранилище недоступно – после перезапуска её не будет.');
}

export async function cloneChannel(channelId: string): Promise<RoomsResult> {
  if (!hasRoomPermission('channels.manage')) return ROLE_TOO_LOW;
  const source = findChannel(channelId);
  if (!source) return UNKNOWN;
  const { name, kind, limit, quality } = source;
  // The suffix can push a name past 40 characters, so it is cut once more. The status isn't
  // copied: addChannel starts each cabin with an empty one.
  return addChannel({ name: cutName(`${name} (копия)`), kind, limit, quality }) ? DONE : TOO_MANY;
}

/** The status is everybody's but a guest's. */
export async function configureChannel(
  channelId: string,
  patch: ChannelPatch,
): Promise<RoomsResult> {
  // An empty patch counts as a status change too, since "every" holds for no keys at all.
  const isStatus = Object.keys(patch).every((key) => key === 'status');
  const isAllowed = isStatus ? selfRole() !== 'guest' : hasRoomPermission('channels.manage');
  if (!isAllowed) return ROLE_TOO_LOW;
  const channel = findChannel(channelId);
  if (!channel) return UNKNOWN;
  if (!channel.custom && !isStatus) {
    return refusal('Готовые каюты нельзя переименовать – создайте свою или клонируйте.');
  }
  const changed = { ...channel, ...patch };
  // The merged cabin is cleaned as a whole, whichever fields came in. A name that ends up empty
  // falls back on the present one. The limit becomes a whole number from 0 to 99: 2.5 gives 3, 120
  // gives 99, and NaN gives 0.
  replaceChannel({
    ...changed,
    name: cutName(changed.name) || channel.name,
    status: cutText(changed.status.trim(), LONGEST_STATUS),
    limit: Math.min(MOST_PEOPLE, Math.max(0, Math.round(changed.limit) || 0)),
  });
  const { channelId: openId, cameraOn } = roomsStore.getState();
  // Only a camera that is already on is started again; a changed setting doesn't switch one on.
  if (patch.quality && channelId === openId && cameraOn) await startCamera();
  return DONE;
}

/** A built-in cabin only loses its status. */
export async function deleteChannel(channelId: string): Promise<RoomsResult> {
  if (!hasRoomPermission('channels.manage')) return ROLE_TOO_LOW;
  const { channelId: openId, channels } = roomsStore.getState();
  // Left before the list changes, so that the open channelId doesn't name a cabin that is gone.
  if (channelId === openId) leaveRoom();
  const channel = findChannel(channelId);
  if (channel && !channel.custom) replaceChannel({ ...channel, status: '' });
  else roomsStore.setState({ channels: channels.filter(({ id }) => id !== channelId) });
  return DONE;
}

export async function setDisplayName(name: string): Promise<RoomsResult> {
  const displayName = cutName(name);
  if (!displayName) return refusal('Имя не может быть пустым.');
  // The list of participants carries the own name as well, and updateRooms rebuilds it together
  // with the patch.
  updateRooms({ displayName });
  return persistRooms('Имя сменилось, но не сохранилось на устройстве.');
}

export async function setHouseholdName(name: string): Promise<RoomsResult> {
  if (!hasRoomPermission('channels.manage')) return ROLE_TOO_LOW;
  roomsStore.setState({ familyName: cutText(oneLine(name), LONGEST_HOUSEHOLD_NAME) });
  return persistRooms('Не сохранилось на устройстве.');
}

function findChannel(channelId: string): RoomsChannel | undefined {
  return roomsStore.getState().channels.find(({ id }) => id === channelId);
}

/** Answers whether there was room for it. */
function addChannel(channel: Pick<RoomsChannel, 'name' | 'kind' | 'limit' | 'quality'>): boolean {
  const { channels } = roomsStore.getState();
  // Built-in cabins don't count towards the 20.
  if (channels.filter(({ custom }) => custom).length >= MAX_CUSTOM_CHANNELS) return false;
  const added = { ...channel, id: `c-${newRoomsId().slice(0, 12)}`, status: '', custom: true };
  roomsStore.setState({ channels: [...channels, added] });
  return true;
}

function replaceChannel(channel: RoomsChannel): void {
  roomsStore.setState(({ channels }) => ({
    channels: channels.map((other) => (other.id === channel.id ? channel : other)),
  }));
}

function cutName(name: string): string {
  return cutText(oneLine(name), LONGEST_NAME);
}
