import { useShallow } from 'zustand/react/shallow';
import { useChatPrefs } from '../../../chats/chat-prefs';
import { findContact } from '../../../chats/contact-list';
import { distinctName } from '../../../chats/namesakes';
import { personName } from '../../../chats/sender-name';
import { useSession } from '../../../chats/store';
import type { CabinPresence } from '../cabin-state';
import type { RoomCallPeer, RoomCallSnapshot } from '../manager';

const DEVICES: Record<CabinPresence['plat'], string> = {
  exe: 'компьютер',
  phone: 'телефон',
  web: 'браузер',
  '': 'другое устройство',
};

/** Another device in the call, as the user knows it. */
export interface CallPerson extends RoomCallPeer {
  name: string;
  /** Of the planet. */
  level: number | undefined;
  /** Said where somebody is there with several. */
  device?: string;
}

/** The others in the call, in its order. */
export function useCallPeople({ peers }: RoomCallSnapshot): CallPerson[] {
  const own = useSession((session) => session.jid);
  const read = () => {
    const { contacts } = useSession.getState();
    return peers.map(({ nick, person }) =>
      person && person === own ? 'Вы' : distinctName(personName(nick, person, contacts), person),
    );
  };
  // Both stores have a say in it.
  useChatPrefs(useShallow(read));
  const names = useSession(useShallow(read));
  const levels = useSession(
    useShallow(({ contacts }) =>
      peers.map(({ person }) => findContact(contacts, person ?? '')?.profileLevel),
    ),
  );

  const people = peers.map((peer, index): CallPerson => {
    const isOneOfSeveral =
      peer.person === own || peers.filter(({ person }) => person === peer.person).length > 1;
    const device = isOneOfSeveral && peer.person && DEVICES[peer.platform];
    return { ...peer, name: names[index] ?? '', level: levels[index], ...(device && { device }) };
  });
  return people.map((person, index) => {
    const before = people.slice(0, index).filter((other) => isAlike(person, other)).length;
    return before > 0 ? { ...person, device: `${person.device} ${before + 1}` } : person;
  });
}

function isAlike(a: CallPerson, b: CallPerson): boolean {
  return a.device !== undefined && a.device === b.device && a.person === b.person;
}

/** How the connection with somebody stands. */
export function callLineText({ state, error, isMuted, isLost }: RoomCallPeer): string {
  if (state === 'failed') return error ?? 'Нет связи';
  if (isLost) return 'Связь прерывается – ждём';
  if (state === 'connecting') return 'Соединение…';
  return isMuted ? 'Микрофон выкл' : 'На линии';
}
