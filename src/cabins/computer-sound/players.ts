import { cabinPeople, useCabin } from '../../calls/group/cabin-state';
import { liveRoom } from '../../chats/live-rooms';
import { personName } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { useFacts } from '../facts';
import { useOpenCabin } from '../session/state';

const PROGRAM = 'Яндекс Музыка';

/** What somebody's computer plays in a cabin, else in the open one, and whose it is; null when none does. */
export function useComputerMusic(room?: BareJid): string | null {
  return useFacts(() => {
    const { cabin } = useOpenCabin.getState();
    const place = room ?? cabin?.room;
    if (!place) return null;
    const isOpen = place === cabin?.room;
    if (isOpen && useCabin.getState().self.tunora) return PROGRAM;
    const [said] = [...cabinPeople(place)].find(([, { tunora }]) => tunora) ?? [];
    // What is heard has its true name, whoever claims to play.
    const nick = (isOpen && cabin.player) || said;
    if (nick === undefined) return null;
    const { jid: account, contacts } = useSession.getState();
    const person = liveRoom(place).occupants.get(nick) ?? null;
    return person === account ? PROGRAM : `${PROGRAM} · ${personName(nick, person, contacts)}`;
  });
}
