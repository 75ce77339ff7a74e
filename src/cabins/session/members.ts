import { cabinPeople } from '../../calls/group/cabin-state';
import { useRoomCall } from '../../calls/group/manager';
import { callLineText, DEVICE_WORDS, deviceName } from '../../calls/group/ui/call-people';
import { distinctName } from '../../chats/chat-name';
import { findContact } from '../../chats/contact-list';
import { liveRoom } from '../../chats/live-rooms';
import { personName } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { compareNames } from '../../common/text';
import { useSettings } from '../../platform/settings';
import { useFacts } from '../facts';
import { voicePrefs } from '../voice/prefs';
import { useOpenCabin } from './state';

/** Somebody's device in the open cabin. */
export interface CabinMember {
  /** Names the device, and nobody is meant to read it. */
  nick: string;
  person: BareJid | null;
  /** What the user calls them. */
  name: string;
  /** Said of people who are there with several. */
  device?: string;
  isMe: boolean;
  inVoice: boolean;
  /** Why they talk and the user doesn't hear them. */
  trouble?: string;
  isMicOff: boolean;
  /** They don't hear the cabin. */
  isDeaf: boolean;
  isCameraOn: boolean;
  /** They show their screen. */
  isSharing: boolean;
  /** null also while the user wants no pictures. */
  picture: MediaStreamTrack | null;
  /** This user doesn't want to hear them. */
  isMuted: boolean;
  /** From 0 to 3; 1 is as it comes. */
  volume: number;
}

/**
 * Whoever is in the open cabin, by nick: those who talk first, then by name. People are there with each
 * device that runs; what doesn't talk counts only where they have no other one.
 */
export function useCabinMembers(): readonly string[] {
  return useFacts(readNicks);
}

/** Draws anew only when something of this one changes. */
export function useCabinMember(nick: string): CabinMember {
  return useFacts(() => readMember(nick));
}

/** What the user calls the people behind these devices. */
export function useCabinNames(nicks: readonly string[]): readonly string[] {
  return useFacts(() =>
    [...new Set(nicks.map((nick) => readMember(nick).name))].sort(compareNames),
  );
}

/** Whether the user sees anybody, and be it themselves. */
export function useHasPictures(): boolean {
  return useFacts(() => presentNicks().some((nick) => readPicture(nick).picture !== null));
}

export function personBehind(nick: string): BareJid | null {
  const { room, call, ownNick } = readPlace();
  if (nick === ownNick) return useSession.getState().jid;
  const peer = call?.peers.find((one) => one.nick === nick);
  return liveRoom(room).occupants.get(nick) ?? peer?.person ?? null;
}

/** Those of `useCabinMembers`. */
export function readNicks(): string[] {
  return presentNicks()
    .map((nick) => ({ nick, name: nameOf(nick), inVoice: isInVoice(nick) }))
    .sort(
      (a, b) =>
        Number(b.inVoice) - Number(a.inVoice) ||
        compareNames(a.name, b.name) ||
        a.nick.localeCompare(b.nick),
    )
    .map(({ nick }) => nick);
}

function presentNicks(): string[] {
  const { room, call, ownNick } = readPlace();
  const { occupants, callers } = liveRoom(room);
  // Without a line the room is silent, and people talk on.
  const peers = call?.peers.map(({ nick }) => nick) ?? [];
  const nicks = new Set([ownNick, ...occupants.keys(), ...callers.keys(), ...peers]);
  const all = [...nicks].filter(Boolean);
  const said = cabinPeople(room);
  const shown = all.filter((nick) => nick === ownNick || isInVoice(nick) || said.get(nick)?.screen);
  const people = new Set(shown.map(personBehind));
  for (const nick of all.filter((one) => !shown.includes(one)).sort()) {
    const person = personBehind(nick);
    if (person && people.has(person)) continue;
    people.add(person);
    shown.push(nick);
  }
  return shown;
}

function readMember(nick: string): CabinMember {
  const { room, call, ownNick } = readPlace();
  const isMe = nick === ownNick;
  const person = personBehind(nick);
  const said = cabinPeople(room).get(nick);
  const { isDeafened = false } = useOpenCabin.getState().cabin ?? {};
  const inVoice = isInVoice(nick);
  const { muted, volume } = voicePrefs(person, nick);
  const peer = call?.peers.find((one) => one.nick === nick);
  const device = person && deviceOf(nick, person);
  return {
    ...{ nick, person, isMe, inVoice, volume, isMuted: muted },
    name: distinctName(nameOf(nick), person),
    ...(device && { device }),
    ...(peer && (peer.isLost || peer.state !== 'active') && { trouble: callLineText(peer) }),
    isMicOff: inVoice && (isMe ? !call?.micOn : said?.mic === false),
    isDeaf: isMe ? isDeafened : said?.deaf === true,
    isSharing: !isMe && said?.screen === true,
    ...readPicture(nick),
  };
}

function readPicture(nick: string): Pick<CabinMember, 'isCameraOn' | 'picture'> {
  const { room, call, ownNick } = readPlace();
  const own = call?.ownPicture ?? null;
  if (nick === ownNick) return { isCameraOn: own !== null, picture: own };
  const peer = call?.peers.find((one) => one.nick === nick);
  // A broken line takes what the devices have said, but not their pictures.
  const isCameraOn = cabinPeople(room).get(nick)?.cam ?? peer?.isCameraOn ?? false;
  const isWanted = isCameraOn && !useSettings.getState().cabinHideVideo;
  return { isCameraOn, picture: (isWanted && peer?.stream?.getVideoTracks()[0]) || null };
}

function nameOf(nick: string): string {
  const { jid: account, contacts } = useSession.getState();
  const person = personBehind(nick);
  return person === account ? 'Вы' : personName(nick, person, contacts);
}

function isInVoice(nick: string): boolean {
  const { room, call, ownNick } = readPlace();
  if (nick === ownNick) return call !== null;
  return (
    liveRoom(room).callers.has(nick) || (call?.peers.some((one) => one.nick === nick) ?? false)
  );
}

/** Tells the devices of one person apart; nothing where there is only one. */
function deviceOf(nick: string, person: BareJid): string | undefined {
  const { room, call, ownNick } = readPlace();
  const said = cabinPeople(room);
  const wordOf = (one: string) => {
    if (one === ownNick && !isInVoice(one)) return 'это устройство';
    const peer = call?.peers.find((other) => other.nick === one);
    return DEVICE_WORDS[said.get(one)?.plat || peer?.platform || ''];
  };
  const nicks = presentNicks().filter((one) => personBehind(one) === person);
  if (nicks.length < 2) return undefined;
  return deviceName(nick, new Map(nicks.map((one) => [one, wordOf(one)])));
}

function readPlace() {
  const room = useOpenCabin.getState().cabin?.room ?? bareJid('');
  const { call } = useRoomCall.getState();
  const ownNick = findContact(useSession.getState().contacts, room)?.mucNick ?? '';
  return { room, call: call?.room === room ? call : null, ownNick };
}
