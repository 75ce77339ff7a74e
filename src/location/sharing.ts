import { currentAccount, whileLoggedIn } from '../chats/account';
import { isRoom } from '../chats/contact-list';
import { isCabinJid } from '../chats/conversation';
import { liveRoom } from '../chats/live-rooms';
import { serverNow } from '../chats/server-clock';
import { useSession } from '../chats/store';
import type { BareJid } from '../common/jid';
import { isApprovedRoomRecipient } from '../omemo/room-recipients';
import { errorText } from '../platform/failure';
import { appLog } from '../platform/log';
import { isGeoAllowed, useGeoChoice } from './choice';
import { geoElement, PEOPLE_GEO_SESSION, placeAttrs, sendGeoElement } from './elements';
import { isFriend, mayBeThere } from './friends';
import { ownLook } from './own-look';
import { endSighting, noteSighting } from './people';
import { followPosition, isPlaceRecent, type Position } from './position';
import { useGeoShare } from './state';

const GEO_RESEND_MS = 15_000;
/**
 * How soon those are told again who know the place already, for each of them. A family hears it with
 * every look, as somebody may have opened the map just now; many people would fill the line.
 */
const SAME_PLACE_MS = 1200;
/** Others forget a place after 90 s. */
const LONGEST_REST_MS = 60_000;
/** In degrees. */
const MOVED = 0.0003;
/** A small server takes 10 KB a second from a device, and most of that is for chats. */
const BETWEEN_TWO_MS = 500;
const GOODBYE_LIMIT_MS = 2000;
const DEFAULT_ICON = 'planet';
const THIS_DEVICE = '';

/** The room of the cabin that the user is in. */
let cabin: BareJid | null = null;
let running: Sharing | null = null;

/** Shares the place with all the user's people as long as the account wants that. */
whileLoggedIn(() => {
  const follow = () => {
    const { isSharing } = useGeoChoice.getState();
    if (isSharing && !running) running = new Sharing();
    else if (!isSharing) void endLiveSharing();
  };
  const stop = useGeoChoice.subscribe(follow);
  follow();
  return () => {
    stop();
    running?.end();
    running = null;
  };
});

/** The people of the open cabin see the user too. */
export function noteCabin(room: BareJid | null): void {
  cabin = room && isCabinJid(room) ? room : null;
}

/** Resolves when the others know, or the line is too slow to wait for. */
export async function endLiveSharing(): Promise<void> {
  const ended = running;
  running = null;
  ended?.end();
  await Promise.race([
    ended?.sayGoodbye(),
    new Promise((resolve) => setTimeout(resolve, GOODBYE_LIMIT_MS)),
  ]);
}

/** Who is told where the user is. */
function geoShareRecipients(): BareJid[] {
  const { contacts, getMucMemberBareJids } = useSession.getState();
  const { denied } = useGeoChoice.getState();
  const { jid: account } = currentAccount();
  const friends = contacts.filter(isFriend).map(({ jid }) => jid);
  // Nobody has a tick who came to the list later, nor gets round that by hiding from the user.
  const listed = contacts.filter((contact) => contact.subscription && !isRoom(contact));
  const unticked = listed.map(({ jid }) => jid).filter((person) => !isGeoAllowed(person));
  const excluded = [...denied, ...unticked];
  const occupants = cabin ? [...liveRoom(cabin).occupants.values()] : [];
  const inCabin = occupants.filter((person) => person !== account);
  // What goes to a room is sealed for all who belong to it, there or not.
  const readers = cabin ? getMucMemberBareJids(cabin) : [];
  const isOpen = inCabin.every(Boolean) && !readers.some((person) => excluded.includes(person));
  const rooms = cabin && (excluded.length === 0 || isOpen) ? [cabin] : [];
  // What goes to the room waits anyway until the user has agreed to all who are there.
  const isKnown = (person: BareJid | null): person is BareJid =>
    person !== null && cabin !== null && isApprovedRoomRecipient(account, cabin, person);
  const others = excluded.length > 0 ? inCabin.filter(isKnown) : [];
  const wanted = new Set([...rooms, ...friends, ...others]);
  return [...wanted].filter((jid) => jid !== account && !excluded.includes(jid));
}

/** The sharing from its switch on to its switch off. */
class Sharing {
  private readonly life = new AbortController();
  private last: Position | null = null;
  private told: { place: Position; at: number } | null = null;
  private isUnderWay = false;
  /** Who has seen the user on the map. */
  private readonly audience = new Set<BareJid>();

  constructor() {
    const { signal } = this.life;
    useGeoShare.setState({ hasFix: false, error: null });
    const stop = followPosition({
      onPosition: (position) => this.note(position),
      onTrouble: (trouble) => {
        // Said again, the place would look like a new one.
        this.last = null;
        useGeoShare.setState({ hasFix: false, error: errorText(trouble) });
      },
    });
    const timer = setInterval(() => void this.tellAll(), GEO_RESEND_MS);
    signal.addEventListener('abort', () => {
      stop();
      clearInterval(timer);
      useGeoShare.setState({ hasFix: false, error: null });
    });
  }

  end(): void {
    this.life.abort();
    endSighting(THIS_DEVICE, currentAccount().jid, 'people');
  }

  async sayGoodbye(): Promise<void> {
    const off = geoElement('geo-off', PEOPLE_GEO_SESSION);
    for (const to of this.audience) await sendGeoElement(to, off).catch(() => {});
  }

  private note(position: Position): void {
    this.last = position;
    useGeoShare.setState({ hasFix: true, error: null });
    const { jid: person } = currentAccount();
    const look = { ...ownLook(DEFAULT_ICON), person, isSharing: true };
    noteSighting(THIS_DEVICE, { ...position, ...look }, 'people');
    if (this.hasMoved()) void this.tellAll();
  }

  private hasMoved(): boolean {
    if (!this.told || !this.last) return true;
    const { place } = this.told;
    return Math.hypot(this.last.lat - place.lat, this.last.lon - place.lon) > MOVED;
  }

  /** One after the other, with pauses: chats leave by the same line and the same encryption. */
  private async tellAll(): Promise<void> {
    const { signal } = this.life;
    const people = geoShareRecipients().filter(mayBeThere);
    const restMs = Math.min(LONGEST_REST_MS, people.length * SAME_PLACE_MS);
    const isDue = this.hasMoved() || serverNow() - (this.told?.at ?? 0) >= restMs;
    if (!this.last || !isPlaceRecent() || !isDue) return;
    if (this.isUnderWay || useSession.getState().conn !== 'online') return;
    this.isUnderWay = true;
    this.told = { place: this.last, at: serverNow() };
    try {
      for (const to of people) {
        // Both may have changed since the last one was told, and the device may have slept.
        if (signal.aborted || !this.last || !isPlaceRecent()) return;
        // A round takes a while, and the user may have excluded somebody meanwhile.
        if (!geoShareRecipients().includes(to)) continue;
        const attrs = placeAttrs({ ...this.last, ...ownLook(DEFAULT_ICON) });
        this.audience.add(to);
        await sendGeoElement(to, geoElement('geo-pos', PEOPLE_GEO_SESSION, attrs), signal).catch(
          (error) => appLog.warn('ui', 'geo live encrypted send', error),
        );
        await new Promise((resolve) => setTimeout(resolve, BETWEEN_TWO_MS));
      }
    } finally {
      this.isUnderWay = false;
    }
  }
}
