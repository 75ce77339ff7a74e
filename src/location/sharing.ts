import { currentAccount, whileLoggedIn } from '../chats/account';
import { findContact, isRoom } from '../chats/contact-list';
import { isCabinJid } from '../chats/conversation';
import { devicesOf, liveRoom } from '../chats/live-rooms';
import { serverNow } from '../chats/server-clock';
import { useSession } from '../chats/store';
import type { Contact } from '../chats/types';
import type { BareJid } from '../common/jid';
import { errorText } from '../platform/failure';
import { appLog } from '../platform/log';
import { useGeoChoice } from './choice';
import { geoElement, PEOPLE_GEO_SESSION, placeAttrs, sendGeoElement } from './elements';
import { tellOfNewcomers } from './newcomers';
import { ownLook } from './own-look';
import { endSighting, noteSighting } from './people';
import { followPosition, type Position } from './position';
import { useGeoShare } from './state';

const GEO_RESEND_MS = 15_000;
/** Somebody who stays where they are; others forget a place after 90 s. */
const SAME_PLACE_MS = 60_000;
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

/**
 * The people of the open cabin see the user too.
 *
 * @public
 */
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
  const { contacts } = useSession.getState();
  const { denied } = useGeoChoice.getState();
  const { jid: account } = currentAccount();
  const people = contacts.filter(isFriend).map(({ jid }) => jid);
  const occupants = cabin ? [...liveRoom(cabin).occupants.values()] : [];
  const inCabin = occupants.filter((person) => person !== account);
  // Whatever is said in a room all hear, so nobody may be there whom the user keeps out.
  const isOpen = inCabin.every((person) => person && !denied.includes(person));
  const rooms = cabin && (denied.length === 0 || isOpen) ? [cabin] : [];
  const others = denied.length > 0 ? inCabin.flatMap((person) => person ?? []) : [];
  const wanted = new Set([...rooms, ...people, ...others]);
  return [...wanted].filter((jid) => jid !== account && !denied.includes(jid));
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
      onTrouble: (trouble) => useGeoShare.setState({ hasFix: false, error: errorText(trouble) }),
    });
    const timer = setInterval(() => void this.tellAll(), GEO_RESEND_MS);
    const stopNews = tellOfNewcomers(isFriend);
    signal.addEventListener('abort', () => {
      stop();
      stopNews();
      clearInterval(timer);
      useGeoShare.setState({ hasFix: false, error: null });
    });
  }

  end(): void {
    this.life.abort();
    endSighting(currentAccount().jid, THIS_DEVICE);
  }

  async sayGoodbye(): Promise<void> {
    const off = geoElement('geo-off', PEOPLE_GEO_SESSION);
    for (const to of this.audience) await sendGeoElement(to, off).catch(() => {});
  }

  private note(position: Position): void {
    this.last = position;
    useGeoShare.setState({ hasFix: true, error: null });
    const { jid: person } = currentAccount();
    noteSighting(THIS_DEVICE, {
      ...{ ...position, ...ownLook(DEFAULT_ICON), person },
      isSharing: true,
    });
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
    const isDue = this.hasMoved() || serverNow() - (this.told?.at ?? 0) >= SAME_PLACE_MS;
    if (!this.last || !isDue || this.isUnderWay || useSession.getState().conn !== 'online') return;
    this.isUnderWay = true;
    this.told = { place: this.last, at: serverNow() };
    try {
      for (const to of geoShareRecipients().filter(mayBeThere)) {
        if (signal.aborted) return;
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

/** Strangers never get a place, whatever they have written. */
export function isFriend(contact: Contact): boolean {
  return !isRoom(contact) && (contact.subscription ?? 'none') !== 'none';
}

/** Only of people whom the user hears of it is known that they are offline. */
function mayBeThere(to: BareJid): boolean {
  const { subscription } = findContact(useSession.getState().contacts, to) ?? {};
  const isHeardOf = subscription === 'both' || subscription === 'to';
  return !isHeardOf || devicesOf(to).length > 0;
}
