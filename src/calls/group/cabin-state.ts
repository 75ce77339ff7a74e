import { create } from 'zustand';
import { withEntry, withoutEntry } from '../../chats/live-rooms';
import type { BareJid } from '../../common/jid';
import { ownValue, withFields } from '../../common/record';
import { detectPlatform } from '../../platform/detect';
import { useSettings } from '../../platform/settings';

export const CABIN_NS = 'urn:orvanta:cabin:0';

/** The own device and nine others. */
export const MAX_CALL_PARTICIPANTS = 10;

type Platform = 'exe' | 'phone' | 'web';

/** What a device says of itself in a room where it talks. */
export interface CabinPresence {
  screen: boolean;
  /** null when it doesn't say. */
  mic: boolean | null;
  deaf: boolean;
  cam: boolean;
  plat: Platform | '';
  /** It takes the sound of a computer beside the voice. */
  robot: boolean;
  /** It is sending that. */
  tunora: boolean;
  /** Its user wants no pictures, so nobody sends it any. */
  refusesVideo?: true;
}

type OwnFlags = Pick<CabinPresence, 'mic' | 'deaf' | 'cam' | 'tunora'>;
type People = ReadonlyMap<string, CabinPresence>;

interface CabinState {
  /** What the devices in each room have said of themselves, by nick. */
  people: ReadonlyMap<BareJid, People>;
  self: OwnFlags;
  /** Where this device shows its screen. */
  screenRoom: BareJid | null;
}

const NOBODY: People = new Map();

export const useCabin = create<CabinState>()(() => ({
  people: new Map(),
  self: { mic: null, deaf: false, cam: false, tunora: false },
  screenRoom: null,
}));

/** null when the device has left the room. */
export function setCabinPerson(room: BareJid, nick: string, said: CabinPresence | null): void {
  const { people } = useCabin.getState();
  const before = people.get(room) ?? NOBODY;
  const now = said ? withEntry(before, nick, said) : withoutEntry(before, nick);
  if (now === before) return;
  useCabin.setState({
    people: now.size > 0 ? withEntry(people, room, now) : withoutEntry(people, room),
  });
}

/** What this device says of itself from now on; false when it says that already. */
export function setCabinSelf(flags: Partial<OwnFlags>): boolean {
  const { self } = useCabin.getState();
  const changed = withFields(self, flags);
  if (changed === self) return false;
  useCabin.setState({ self: changed });
  return true;
}

/** The line is gone: the rooms will say anew who is there. */
export function forgetCabinPeople(): void {
  useCabin.setState({ people: new Map() });
}

/** Everybody in a room who has said something of himself, by nick. */
export function cabinPeople(room: BareJid): People {
  return useCabin.getState().people.get(room) ?? NOBODY;
}

/** The attributes of the own element in a room. */
export function cabinPresenceAttrs(room: BareJid): Record<string, string> {
  const { self, screenRoom } = useCabin.getState();
  const { mic, deaf, cam, tunora } = self;
  return {
    v: '1',
    screen: flag(room === screenRoom),
    deaf: flag(deaf),
    cam: flag(cam),
    media: 'muji',
    plat: PLATFORMS[detectPlatform()],
    robot: '1',
    tunora: flag(tunora),
    ...(mic !== null && { mic: flag(mic) }),
    ...(useSettings.getState().cabinHideVideo && { video: '0' }),
  };
}

const PLATFORMS = { desktop: 'exe', android: 'phone', web: 'web' } as const;

export function parseCabinPresence(attrs: Readonly<Record<string, unknown>>): CabinPresence {
  const { plat, mic } = attrs;
  const isOn = (name: string) => ownValue(attrs, name) === '1';
  return {
    screen: isOn('screen'),
    mic: mic === '1' || mic === '0' ? mic === '1' : null,
    deaf: isOn('deaf'),
    cam: isOn('cam'),
    plat: plat === 'exe' || plat === 'phone' || plat === 'web' ? plat : '',
    robot: isOn('robot'),
    tunora: isOn('tunora'),
    ...(attrs.video === '0' && { refusesVideo: true }),
  };
}

/** Whether one more may come into a call in which these are already, by nick. */
export function callHasRoomFor(callers: Iterable<string>, ownNick: string): boolean {
  const others = new Set(callers);
  others.delete(ownNick);
  return others.size < MAX_CALL_PARTICIPANTS;
}

const flag = (isOn: boolean): string => (isOn ? '1' : '0');
