import { NS, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid, jidResource } from '../../common/jid';
import { showInRoom } from '../../messaging/rooms/own-presence';
import { appLog } from '../../platform/log';
import {
  CABIN_NS,
  cabinPresenceAttrs,
  parseCabinPresence,
  setCabinPerson,
  useCabin,
} from './cabin-state';

export const MUJI_NS = 'urn:xmpp:jingle:muji:0';
/** Somebody has put him out, or he goes on by the name of those outside the call. */
const LEAVING_CODES = ['301', '303', '307', '321'];
/** The same words for a line that broke. */
const BREAK_CODES = ['332', '333'];

/** What a device's presence says of the room's call. */
export interface CallPresence {
  /** It is this device's own. */
  isSelf: boolean;
  inCall: boolean;
  /** Its microphone isn't open yet, so nobody should call it. */
  preparing: boolean;
  /** He won't come back: this is no line that broke. */
  hasLeft: boolean;
  /** He isn't in the room any more, and somebody there has seen to it. */
  isPutOut: boolean;
  /** Whose device it is, where the room tells it: names change hands. */
  person: BareJid | null;
}

type Listener = (room: BareJid, nick: string, said: CallPresence) => void;

const listeners = new Set<Listener>();
/** Where this device is in the call, or about to be. */
const callRooms = new Map<BareJid, 'preparing' | 'joined'>();

/** From now on every own presence in the room says so. */
export function markCallRoom(room: BareJid, state: 'preparing' | 'joined' | null): void {
  if (state) callRooms.set(room, state);
  else callRooms.delete(room);
}

export function callPresenceChildren(room: BareJid): XmlElement[] {
  const state = callRooms.get(room);
  // Whoever comes later hears of a shown screen, too, also of one without a voice.
  if (!state) return useCabin.getState().screenRoom === room ? [cabinElement(room)] : [];
  const muji =
    state === 'joined' ? mujiAudioElement() : xml('muji', { xmlns: MUJI_NS }, preparing());
  return [muji, cabinElement(room)];
}

/** Tells a room what this device does in it now. */
export function sendRoomPresence(room: BareJid): Promise<void> {
  const isSaid = callPresenceChildren(room).length > 0;
  return showInRoom(room, undefined, isSaid ? [] : [cabinElement(room)]);
}

/** Gives the end of it. */
export function onMujiPresence(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Reads what somebody's presence in a room says of its call. */
export function noteCallPresence(presence: XmlElement): void {
  const { from = '', type } = presence.attrs;
  const [room, nick] = [bareJid(from), jidResource(from)];
  if (!nick || (type && type !== 'unavailable')) return;
  const isHere = !type;
  const cabin = presence.getChild('cabin', CABIN_NS);
  if (!isHere) setCabinPerson(room, nick, null);
  else if (cabin) setCabinPerson(room, nick, parseCabinPresence(cabin.attrs));
  const muji = isHere
    ? (presence.getChild('muji', MUJI_NS) ?? presence.getChild('muji'))
    : undefined;
  const details = presence.getChild('x', NS.MUC_USER);
  const statuses = details?.getChildren('status') ?? [];
  const says = (codes: string[]) => statuses.some(({ attrs }) => codes.includes(attrs.code ?? ''));
  const isPutOut = !isHere && says(LEAVING_CODES) && !says(BREAK_CODES);
  const said = {
    isSelf: says(['110']),
    inCall: muji !== undefined,
    preparing: muji?.getChild('preparing') !== undefined,
    hasLeft: isHere ? muji === undefined : isPutOut,
    isPutOut,
    person: bareJid(details?.getChild('item')?.attrs.jid ?? '') || null,
  };
  useSession.getState().setMucCallState(room, nick, said.inCall, said.preparing);
  for (const listener of listeners) {
    try {
      listener(room, nick, said);
    } catch (error) {
      appLog.warn('call', 'muji listener failed', error);
    }
  }
}

/** In the call, and heard. */
function mujiAudioElement(): XmlElement {
  const description = xml('description', { xmlns: NS.JINGLE_RTP, media: 'audio' });
  const content = xml('content', { xmlns: NS.JINGLE, name: 'audio' }, description);
  return xml('muji', { xmlns: MUJI_NS }, content);
}

const preparing = () => xml('preparing', { xmlns: MUJI_NS });
const cabinElement = (room: BareJid) =>
  xml('cabin', { xmlns: CABIN_NS, ...cabinPresenceAttrs(room) });
