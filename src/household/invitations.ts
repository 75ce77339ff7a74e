/*
 * Groups the people seen lately by their cabin, checks whether somebody can be invited, and writes
 * the texts that call others in. The texts depend on the server: without one they say that the
 * household or cabin exists on this device only.
 */
import { compareNames } from '../common/text';
import { DONE, ROLE_TOO_LOW, type RoomsResult, refusal } from './result';
import { hasRoomPermission } from './roles';
import { roomsStore } from './store';
import type { LobbyEntry, RoomsChannel, RoomsServer } from './types';

const LOBBY_FRESH_MS = 15_000;

/** Who is in which cabin. */
export function lobbyByChannel(
  lobby: readonly LobbyEntry[],
  now: number,
): ReadonlyMap<string, readonly LobbyEntry[]> {
  const groups = new Map<string, LobbyEntry[]>();
  // Sorting a copy first leaves each group in the order of names, with the store's list untouched.
  for (const entry of lobby.toSorted((a, b) => compareNames(a.name, b.name))) {
    const { channelId, lastSeen } = entry;
    // Somebody seen exactly 15,000 ms ago still counts; one millisecond more and they are left
    // out.
    if (channelId === null || now - lastSeen > LOBBY_FRESH_MS) continue;
    groups.set(channelId, [...(groups.get(channelId) ?? []), entry]);
  }
  return groups;
}

export function inviteToChannel(
  peerId: string,
  channelId = roomsStore.getState().channelId,
): RoomsResult {
  const { channels, lobby } = roomsStore.getState();
  if (!hasRoomPermission('invite')) return ROLE_TOO_LOW;
  // Outside a cabin the default channelId is null, which matches no cabin and so ends here too.
  if (!channels.some(({ id }) => id === channelId)) return refusal('Сначала войдите в каюту.');
  const isThere = lobby.some((entry) => entry.peerId === peerId);
  return isThere ? DONE : refusal('Этого человека уже нет в сети.');
}

/** For somebody who isn't in the household yet. */
export function roomsInviteText(server: RoomsServer | null, familyName: string): string {
  if (!server) {
    return 'Dezad пока работает только на этом устройстве: пригласить можно после подключения сервера Dezad.';
  }
  const { url, space } = server;
  // A household without a name goes by its space.
  return [
    `Приглашение в семью «${familyName || space}» в Orvanta.`,
    'Откройте Orvanta → Dezad → «Сервер Dezad» и укажите:',
    `адрес ${url}, семья ${space}.`,
    'Ключ и секрет сервера скажет тот, кто приглашает (в сообщении их нет).',
  ].join('\n');
}

export function channelLinkText(server: RoomsServer | null, { id, name }: RoomsChannel): string {
  if (!server) return `Каюта «${name}» (только на этом устройстве)`;
  return `Каюта «${name}» · семья ${server.space} · ${server.url} · каюта ${id}`;
}
