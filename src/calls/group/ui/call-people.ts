import { useShallow } from 'zustand/react/shallow';
import { useChatPrefs } from '../../../chats/chat-prefs';
import { findContact } from '../../../chats/contact-list';
import { personName } from '../../../chats/sender-name';
import { useSession } from '../../../chats/store';
import type { CabinPresence } from '../cabin-state';
import type { RoomCallPeer, RoomCallSnapshot } from '../manager';

export const DEVICE_WORDS: Record<CabinPresence['plat'], string> = {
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
      person && person === own ? 'Вы' : personName(nick, person, contacts),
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

  return peers.map((peer, index): CallPerson => {
    const theirs = peers.filter(({ person }) => person === peer.person);
    const words = theirs.map(({ nick, platform }) => [nick, DEVICE_WORDS[platform]] as const);
    const isOneOfSeveral = peer.person && (peer.person === own || theirs.length > 1);
    const device = isOneOfSeveral && deviceName(peer.nick, new Map(words));
    return { ...peer, name: names[index] ?? '', level: levels[index], ...(device && { device }) };
  });
}

/** Tells a device from the others of the same person. `words`: what each is, by nick. */
export function deviceName(nick: string, words: ReadonlyMap<string, string>): string {
  const word = words.get(nick) ?? DEVICE_WORDS[''];
  const alike = [...words.keys()].filter((one) => words.get(one) === word).sort();
  const at = alike.indexOf(nick);
  return at > 0 ? `${word} ${at + 1}` : word;
}

/** How the connection with somebody stands. */
export function callLineText({ state, error, isMuted, isLost }: RoomCallPeer): string {
  if (state === 'failed') return error ?? 'Нет связи';
  if (isLost) return 'Связь прерывается – ждём';
  if (state === 'connecting') return 'Соединение…';
  return isMuted ? 'Микрофон выкл' : 'На линии';
}
