import { currentAccount, perAccount, whileLoggedIn } from '../chats/account';
import { findContact, isRoom } from '../chats/contact-list';
import { withEntry } from '../chats/live-rooms';
import type { XmlElement } from '../chats/stanza';
import { useSession } from '../chats/store';
import type { Contact } from '../chats/types';
import type { BareJid } from '../common/jid';
import { Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { readBattery } from './battery';
import { useGeoChoice } from './choice';
import { geoElement, placeAttrs, rounded, sendGeoElement } from './elements';
import { isFriend, mayBeThere } from './friends';
import type { Place } from './mercator';
import { moveOn } from './movement';
import { ownLook } from './own-look';
import { findPosition, followPosition, isPlaceRecent, type Position } from './position';
import { type GeoAsk, type GeoPin, type GeoSession, type GeoStatus, useGeoLink } from './state';

const SEND_MS = 6000;
/** Whoever has got a no doesn't put the same question over the window again at once. */
const AFTER_NO_MS = 10 * 60_000;
const DEFAULT_ICON = 'poop';

/** What others have asked while the user had yet to answer somebody, and who has got a no, and when. */
const asks = perAccount(() => ({
  waiting: new Map<BareJid, GeoAsk>(),
  refusedAt: new Map<BareJid, number>(),
}));

/** The user's own place in the session; it ends when they switch it off, or with the session. */
let sharing: AbortController | null = null;

whileLoggedIn(() => {
  const stopFollowing = useSession.subscribe(({ contacts }, before) => {
    const { session, ask } = useGeoLink.getState();
    if (contacts === before.contacts) return;
    if (ask && !findContact(contacts, ask.peer)) useGeoLink.setState({ ask: null });
    if (!session) return;
    const wasListed = isListed(before.contacts, session.peer);
    // Whoever was taken off the list sees the user no longer, nor does a group that they have left.
    if (wasListed && !isListed(contacts, session.peer)) endSession();
  });
  return () => {
    stopFollowing();
    sharing?.abort();
    sharing = null;
    useGeoLink.setState({ session: null, ask: null });
  };
});

/** Shows the map with a person or a group, and asks them to look at it too. */
export function openGeo(peer: BareJid): void {
  if (useGeoLink.getState().session?.peer === peer) {
    changeSession({ isOpen: true });
    return;
  }
  const id = `g${Date.now().toString(36)}`;
  beginSession(peer, id);
  sendGeoElement(peer, geoElement('geo-ask', id)).catch((error) => {
    appLog.warn('ui', 'geo ask failed', error);
  });
}

export function hideGeo(): void {
  changeSession({ isOpen: false });
}

/** The own place is told only when the user says so on the map. */
export function acceptGeoAsk(): void {
  const { ask, session } = useGeoLink.getState();
  if (!ask) return;
  showNextAsk();
  if (session?.peer === ask.peer) changeSession({ id: ask.id, isOpen: true });
  else beginSession(ask.peer, ask.id);
  tell(geoElement('geo-ok', ask.id));
  tellAnswered(ask);
}

export function dismissGeoAsk(): void {
  const { ask } = useGeoLink.getState();
  if (ask) {
    asks().refusedAt.set(ask.from, performance.now());
    tellAnswered(ask);
  }
  showNextAsk();
}

/** The user's other devices ask too, until one of them has the answer. */
function tellAnswered({ id }: GeoAsk): void {
  sendGeoElement(currentAccount().jid, geoElement('geo-ok', id)).catch(() => {});
}

/** Another device of the user has the answer. */
export function dropAnsweredAsk(id: string | undefined): void {
  const { waiting } = asks();
  for (const [from, ask] of waiting) if (ask.id === id) waiting.delete(from);
  if (useGeoLink.getState().ask?.id === id) showNextAsk();
}

/** Puts somebody's question to the user, but not in the place of another that they are reading. */
export function noteGeoAsk(asked: GeoAsk): void {
  const { waiting, refusedAt } = asks();
  const refused = refusedAt.get(asked.from) ?? Number.NEGATIVE_INFINITY;
  if (performance.now() - refused < AFTER_NO_MS) return;
  waiting.set(asked.from, asked);
  const { ask } = useGeoLink.getState();
  const isSame = ask?.from === asked.from && ask.peer === asked.peer;
  if (!ask || isSame) showNextAsk(asked);
}

function showNextAsk(next?: GeoAsk): void {
  const { waiting } = asks();
  const ask = next ?? [...waiting.values()][0] ?? null;
  if (ask) waiting.delete(ask.from);
  useGeoLink.setState({ ask });
}

/**
 * Fails when the device can't tell where it is, and nothing is shared then. Fails too when the place
 * doesn't reach the others at once; they are told as soon as that works.
 */
export async function setGeoSessionSharing(isOn: boolean): Promise<void> {
  if (!isOn) {
    await endGeoSharing();
    return;
  }
  if (sharing || !useGeoLink.getState().session) return;
  const life = new AbortController();
  const { signal } = life;
  sharing = life;
  let last: Position | null;
  try {
    last = await findPosition(signal);
  } catch (error) {
    if (signal.aborted) throw new Failure('geo_changed');
    sharing = null;
    throw error;
  }
  if (signal.aborted) throw new Failure('geo_changed');
  changeSession({ isSharing: true });
  showOwnPin(last);
  const send = async () => {
    if (!signal.aborted && last && isPlaceRecent()) await tellPosition(last, signal);
  };
  // What doesn't arrive is told again soon, but not to somebody who is offline.
  const sendAgain = () => {
    const { session } = useGeoLink.getState();
    if (session && mayBeThere(session.peer)) void send().catch(() => {});
  };
  const stop = followPosition({
    onPosition(position) {
      const wasLost = last === null;
      last = position;
      showOwnPin(position);
      if (wasLost) sendAgain();
    },
    // Said again, the place would look like a new one.
    onTrouble() {
      last = null;
    },
  });
  const timer = setInterval(sendAgain, SEND_MS);
  // The others see a new picture or name at once.
  const stopLook = useGeoChoice.subscribe(() => {
    if (last) showOwnPin(last);
    sendAgain();
  });
  signal.addEventListener('abort', () => {
    clearInterval(timer);
    stopLook();
    stop();
  });
  await send();
}

/** Resolves when the others know. */
export async function endGeoSharing(): Promise<void> {
  const { session } = useGeoLink.getState();
  const isTold = session?.isSharing ?? false;
  sharing?.abort();
  sharing = null;
  if (!session || !isTold) return;
  const { jid } = currentAccount();
  const own = session.pins.get(jid);
  const pins = own ? withEntry(session.pins, jid, { ...own, isSharing: false }) : session.pins;
  changeSession({ isSharing: false, pins });
  await sendGeoElement(session.peer, geoElement('geo-off', session.id)).catch((error) => {
    appLog.warn('ui', 'geo off not sent', error);
  });
}

export function setGeoStatus(status: GeoStatus): void {
  const { session } = useGeoLink.getState();
  if (!session) return;
  changeSession({ status });
  tell(geoElement('geo-status', session.id, { kind: status || 'off' }));
}

export function setGeoMeet(meet: Place | null): void {
  const { session } = useGeoLink.getState();
  if (!session) return;
  changeSession({ meet: meet && { ...meet, by: currentAccount().jid } });
  const where = meet ? { lat: meet.lat, lon: meet.lon } : { off: 1 };
  tell(geoElement('geo-meet', session.id, where));
}

/** Changes what is shown of the session, if there is one. */
export function changeSession(changes: Partial<GeoSession>): void {
  const { session } = useGeoLink.getState();
  if (session) useGeoLink.setState({ session: { ...session, ...changes } });
}

function isListed(contacts: readonly Contact[], peer: BareJid): boolean {
  const contact = findContact(contacts, peer);
  return contact !== undefined && (isRoom(contact) || isFriend(contact));
}

/** Whoever was on the map must not see the user go on. */
function endSession(): void {
  void endGeoSharing();
  useGeoLink.setState({ session: null });
}

function beginSession(peer: BareJid, id: string): void {
  endSession();
  useGeoLink.setState({
    session: {
      ...{ peer, id, isOpen: true, isSharing: false, status: '', meet: null },
      pins: new Map(),
    },
  });
}

function showOwnPin(position: Position): void {
  const { session } = useGeoLink.getState();
  const { jid: person } = currentAccount();
  if (!session) return;
  const pin: GeoPin = {
    ...position,
    ...ownLook(DEFAULT_ICON),
    ...moveOn(session.pins.get(person), position),
    ...{ person, battery: readBattery(), isSharing: true, status: session.status },
  };
  changeSession({ pins: withEntry(session.pins, person, pin) });
}

async function tellPosition(position: Position, life: AbortSignal): Promise<void> {
  const { session } = useGeoLink.getState();
  const own = session?.pins.get(currentAccount().jid);
  if (!session || !own) return;
  const attrs = {
    ...placeAttrs({ ...position, ...ownLook(DEFAULT_ICON) }),
    ...{ alt: rounded(own.altitude), bat: own.battery, st: session.status, mx: own.maxSpeed },
  };
  await sendGeoElement(session.peer, geoElement('geo-pos', session.id, attrs), life);
}

/** What doesn't arrive is told with the next press. */
function tell(element: XmlElement): void {
  const { session } = useGeoLink.getState();
  if (session) sendGeoElement(session.peer, element).catch(() => {});
}
