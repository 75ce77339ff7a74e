import { sharedNick } from '../../../chats/device-nicks';
import { liveRoom } from '../../../chats/live-rooms';
import { personName } from '../../../chats/sender-name';
import { useSession } from '../../../chats/store';
import { ownNick } from '../../../messaging/rooms/own-presence';
import { useFacts } from '../../facts';
import { useOpenCabin } from '../../session/state';

/** What the user calls the people behind these nicks; null for the user, whatever the device. */
export function usePeopleNames(nicks: readonly string[]): readonly (string | null)[] {
  return useFacts(() => nicks.map(nameBehind));
}

function nameBehind(nick: string): string | null {
  const { jid, contacts } = useSession.getState();
  const room = useOpenCabin.getState().cabin?.room;
  if (room && nick === ownNick(room)) return null;
  const occupants = room && liveRoom(room).occupants;
  // Whoever has left the cabin belongs to it still, without a device there.
  const person = occupants?.get(nick) ?? occupants?.get(sharedNick(nick));
  return person && person === jid ? null : personName(nick, person, contacts);
}
