import { sharedNick } from '../../../chats/device-nicks';
import { liveRoom } from '../../../chats/live-rooms';
import { personName } from '../../../chats/sender-name';
import { useSession } from '../../../chats/store';
import type { BareJid } from '../../../common/jid';
import { ownNick } from '../../../messaging/rooms/own-presence';
import { useFacts } from '../../facts';
import { musicRoomManager } from '../../session/manager';
import type { MusicTrack, MusicWish } from '../state';

/** What the user calls the people behind these nicks; null for the user, whatever the device. */
export function usePeopleNames(nicks: readonly string[]): readonly (string | null)[] {
  return useFacts(() => nicks.map(nameBehind));
}

/** The same for whoever has brought these: somebody, where only the leader says who it was. */
export function useBringerNames(
  songs: readonly (MusicTrack | MusicWish)[],
): readonly (string | null)[] {
  return useFacts(() =>
    songs.map((song) => {
      const nick = musicRoomManager.music?.bringerOf(song);
      return nick ? nameBehind(nick) : 'кто-то';
    }),
  );
}

function nameBehind(nick: string): string | null {
  const { jid, contacts } = useSession.getState();
  const room = musicRoomManager.music?.room;
  if (room && nick === ownNick(room)) return null;
  const person = room && personBehind(room, nick);
  return person && person === jid ? null : personName(nick, person, contacts);
}

/** The device may have left, or come back under another name; then its owner's other devices tell. */
function personBehind(room: BareJid, nick: string): BareJid | null {
  const { occupants } = liveRoom(room);
  const isKin = (other: string) => sharedNick(other) === sharedNick(nick);
  const kin = new Set([...occupants].flatMap(([other, person]) => (isKin(other) && person) || []));
  const known = musicRoomManager.music?.personOf(nick);
  return known ?? (kin.size === 1 ? ([...kin][0] ?? null) : null);
}
