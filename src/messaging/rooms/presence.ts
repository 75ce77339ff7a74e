import { isViewed } from '../../alerts/incoming-message';
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact, isRoom } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { isInRoom } from '../../chats/live-rooms';
import { NS, type XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid, jidResource } from '../../common/jid';
import { ownValue } from '../../common/record';
import { showToast } from '../../kit/toast';
import { omemoManager } from '../../omemo/manager';
import { appLog } from '../../platform/log';
import { runSteps } from '../../platform/steps';
import { sessionGuard } from '../../session/guard';
import { normalizeNickColor } from '../../visuals/nick-colors';
import { messagingPlan } from '../plan';
import { isLikelyMucJid } from './address';
import { noteSeen } from './awaited';
import { removeBookmark } from './bookmarks';
import { configureNewRoom, readRoomName } from './configuration';
import { tellMucCreated, tellMucDenied, tellMucDestroyed, tellMucSelfGone } from './events';
import { fetchMucRoster, noteAffiliation } from './members';
import { ABSENCE_TEXTS, type Absence, absenceFrom, isEntered, noteOutside } from './standing';

export const NICK_COLOR_NS = 'urn:orvanta:nick-color';

/** A server that goes down closes its rooms before the line, and says nothing new with that. */
const LINE_MAY_BREAK_MS = 3_000;

/** What a presence tells about one occupant of a room. */
interface Occupant {
  room: BareJid;
  nick: string;
  /** The account's own presence. */
  isSelf: boolean;
  item: XmlElement | undefined;
  codes: ReadonlySet<string>;
  presence: XmlElement;
}

/** Presence route: who comes to a room, leaves it, or isn't let in. */
export function handleMucPresence(presence: XmlElement): boolean {
  const { from = '', type = 'available' } = presence.attrs;
  const { contacts } = useSession.getState();
  const room = bareJid(from);
  const contact = findContact(contacts, room);
  const details = presence.getChild('x', NS.MUC_USER);
  const isFromRoom = isLikelyMucJid(room) || (isRoom(contact) && details !== undefined);
  if (!from.includes('/') || !isFromRoom) return false;
  // Others only pretend to be rooms, and the last presences of one that the user has just deleted
  // must not bring it back.
  if (!contact || !isEntered(room)) return true;
  void runSteps(messagingPlan.occupantPresence, presence);

  const codes = new Set(details?.getChildren('status').map(({ attrs }) => attrs.code ?? ''));
  const item = details?.getChild('item');
  const isSelf = codes.has('110');
  const occupant = { room, nick: jidResource(from), isSelf, item, codes, presence };
  if (type === 'available') noteArrival(occupant);
  else if (type === 'error') noteDenial(occupant);
  else if (type === 'unavailable' && details?.getChild('destroy')) noteDestruction(room);
  else if (type === 'unavailable') noteDeparture(occupant);
  return true;
}

/** Message route: what a room itself tells about its members and its configuration. */
export function takeRoomNews(message: XmlElement): boolean {
  const { from = '' } = message.attrs;
  const room = bareJid(from);
  const details = message.getChild('x', NS.MUC_USER);
  const item = details?.getChild('item');
  const isNews = item ?? details?.getChild('status');
  if (!isNews || from.includes('/') || message.getChild('body')) return false;
  if (!isInRoom(room)) return true;
  if (item) {
    noteAffiliation(room, item);
  } else {
    Promise.all([fetchMucRoster(room), readRoomName(room)]).catch((error) => {
      appLog.warn('xmpp', 'changed room not read', error);
    });
  }
  return true;
}

function noteArrival({ room, nick, isSelf, item, codes, presence }: Occupant): void {
  const { contacts, setMucOccupant, setMucOccupantColor, setMucJoined, setContacts } =
    useSession.getState();
  const contact = findContact(contacts, room);
  const wasIn = isInRoom(room);
  const person = bareJid(item?.attrs.jid ?? '');
  setMucOccupant(room, nick, true, person);
  noteSeen(room, person);
  // Those who were there before come first, and the lists of members name them all.
  if (wasIn) noteAffiliation(room, item);
  if (isSelf) {
    setMucJoined(room, true);
    // The room may have given another name than it was asked for.
    if (contact && contact.mucNick !== nick) setContacts([{ ...contact, mucNick: nick }]);
    if (codes.has('201')) {
      // Cabins are configured by those who make them.
      if (!isCabinJid(room)) void configureNewRoom(room);
      tellMucCreated(room);
    }
  }
  if (!isSelf && wasIn) omemoManager.noteRoomArrival(room, person);
  const color = normalizeNickColor(presence.getChild('color', NICK_COLOR_NS)?.attrs.value ?? '');
  if (color) setMucOccupantColor(room, nick, color);
}

function noteDeparture({ room, nick, isSelf, item, codes }: Occupant): void {
  const { setMucOccupant, resetMucLive } = useSession.getState();
  setMucOccupant(room, nick, false);
  // Under another name they are still there.
  if (codes.has('303')) return;
  if (!isSelf) {
    noteAffiliation(room, item);
    return;
  }
  const why = reasonOf(codes, item);
  appLog.info('xmpp', 'muc self unavailable', { room, codes: [...codes] });
  resetMucLive(room);
  leaveOutside(room, why);
  tellMucSelfGone(room, why === 'removed' || why === 'kicked' || why === 'banned');
}

function reasonOf(codes: ReadonlySet<string>, item: XmlElement | undefined): Absence {
  if (codes.has('301')) return 'banned';
  // Nobody has done it when the user has left for good on another device.
  if (codes.has('321')) return item?.getChild('actor') ? 'removed' : 'away';
  if (codes.has('322')) return 'members';
  // 332 and 333: nobody meant it, something broke.
  if (codes.has('332') || codes.has('333')) return 'failed';
  return codes.has('307') ? 'kicked' : 'away';
}

/** Every occupant hears of it, some rooms tell it of every occupant. */
function noteDestruction(room: BareJid): void {
  const { setMucMembers, resetMucLive } = useSession.getState();
  appLog.info('xmpp', 'muc destroyed', { room });
  resetMucLive(room);
  setMucMembers(room, []);
  leaveOutside(room, 'deleted');
  removeBookmark(room).catch((error) => {
    appLog.warn('xmpp', 'bookmark remove on destroy failed', error);
  });
  tellMucDestroyed(room);
}

const DENIALS: Readonly<Record<string, Absence>> = {
  'not-authorized': 'password',
  'registration-required': 'members',
  forbidden: 'banned',
  conflict: 'nick',
  'service-unavailable': 'full',
  'not-allowed': 'restricted',
  'item-not-found': 'unready',
  gone: 'deleted',
};

function noteDenial({ room, presence }: Occupant): void {
  const names = presence.getChild('error')?.getChildElements() ?? [];
  const condition = names.map((child) => child.getName()).find((name) => ownValue(DENIALS, name));
  const why = ownValue(DENIALS, condition ?? '') ?? 'failed';
  appLog.warn('xmpp', 'muc join denied', { room, condition, why });
  // Somebody else has the name that this device asked for; it stays in the room with the one it has.
  if (why === 'nick' && isInRoom(room)) return;
  noteOutside(room, why);
  if (why === 'password') tellMucDenied(room, 'pin');
  if (why === 'members' || why === 'banned') tellMucDenied(room, 'members');
}

/** The chat says it when it's opened; whoever is elsewhere hears it now. */
function leaveOutside(room: BareJid, why: Absence): void {
  const { contacts, jid } = useSession.getState();
  const contact = findContact(contacts, room);
  const isNews = isInRoom(room) && why !== 'away' && !isCabinJid(room) && !isViewed(room);
  noteOutside(room, why);
  if (!contact || !isNews) return;
  const name = useChatPrefs.getState().displayName(contact, jid);
  const guard = sessionGuard();
  const tell = () => {
    if (guard.current() && absenceFrom(room) === why) showToast(`«${name}». ${ABSENCE_TEXTS[why]}`);
  };
  if (why === 'failed') setTimeout(tell, LINE_MAY_BREAK_MS);
  else tell();
}
