import { cabinPeople, useCabin } from '../../calls/group/cabin-state';
import { liveRoom } from '../../chats/live-rooms';
import { personName } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import { useFacts } from '../facts';
import { useOpenCabin } from '../session/state';

const PROGRAM = 'Яндекс Музыка';

/** What somebody's computer plays for the open cabin, and whose it is; null when none does. */
export function useComputerMusic(): string | null {
  return useFacts(() => {
    const { cabin } = useOpenCabin.getState();
    if (!cabin) return null;
    if (useCabin.getState().self.tunora) return PROGRAM;
    const [nick] = [...cabinPeople(cabin.room)].find(([, { tunora }]) => tunora) ?? [];
    if (nick === undefined) return null;
    const { jid: account, contacts } = useSession.getState();
    const person = liveRoom(cabin.room).occupants.get(nick) ?? null;
    return person === account ? PROGRAM : `${PROGRAM} · ${personName(nick, person, contacts)}`;
  });
}
