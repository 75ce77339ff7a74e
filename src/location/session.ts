import { currentAccount, whileLoggedIn } from '../chats/account';
import { findContact } from '../chats/contact-list';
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
import type { Place } from './mercator';
import { moveOn } from './movement';
import { ownLook } from './own-look';
import { findPosition, followPosition, type Position } from './position';
import { type GeoPin, type GeoSession, type GeoStatus, useGeoLink } from './state';

const SEND_MS = 6000;
const DEFAULT_ICON = 'poop';

/** The user's own place in the session; it ends when they switch it off, or with the session. */
let sharing: AbortController | null = null;

whileLoggedIn(() => {
  const stop = useSession.subscribe(({ contacts }, before) => {
    if (contacts !== before.contacts) endWithChat(contacts);
  });
  return () => {
    stop();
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
  useGeoLink.setState({ ask: null });
  if (session?.peer === ask.peer) changeSession({ id: ask.id, isOpen: true });
  else beginSession(ask.peer, ask.id);
  tell(geoElement('geo-ok', ask.id));
}

export function dismissGeoAsk(): void {
  useGeoLink.setState({ ask: null });
}

/** Fails when the device can't tell where it is; nothing is shared then. */
export async function setGeoSessionSharing(isOn: boolean): Promise<void> {
  if (!isOn) {
    await endGeoSharing();
    return;
  }
  if (sharing || !useGeoLink.getState().session) return;
  const life = new AbortController();
  const { signal } = life;
  sharing = life;
  try {
    await findPosition(signal);
  } catch (error) {
    if (signal.aborted) throw new Failure('geo_changed');
    sharing = null;
    throw error;
  }
  if (signal.aborted) throw new Failure('geo_changed');
  changeSession({ isSharing: true });
  let last: Position | null = null;
  const send = () => {
    if (!signal.aborted && last) tellPosition(last, signal);
  };
  const stop = followPosition({
    onPosition(position) {
      const isFirst = last === null;
      last = position;
      showOwnPin(position);
      if (isFirst) send();
    },
  });
  const timer = setInterval(send, SEND_MS);
  // The others see a new picture or name at once.
  const stopLook = useGeoChoice.subscribe(() => {
    if (last) showOwnPin(last);
    send();
  });
  signal.addEventListener('abort', () => {
    clearInterval(timer);
    stopLook();
    stop();
  });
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
  changeSession({ meet });
  const where = meet ? { lat: meet.lat, lon: meet.lon } : { off: 1 };
  tell(geoElement('geo-meet', session.id, where));
}

/** Changes what is shown of the session, if there is one. */
export function changeSession(changes: Partial<GeoSession>): void {
  const { session } = useGeoLink.getState();
  if (session) useGeoLink.setState({ session: { ...session, ...changes } });
}

/** Whoever has deleted a chat takes the place for hidden there, and nothing would lead to the map. */
function endWithChat(contacts: readonly Contact[]): void {
  const { session, ask } = useGeoLink.getState();
  if (ask && !findContact(contacts, ask.peer)) useGeoLink.setState({ ask: null });
  if (!session || findContact(contacts, session.peer)) return;
  void endGeoSharing();
  useGeoLink.setState({ session: null });
}

function beginSession(peer: BareJid, id: string): void {
  // Whoever was on the map before must not see the user go on.
  void endGeoSharing();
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

function tellPosition(position: Position, life: AbortSignal): void {
  const { session } = useGeoLink.getState();
  const own = session?.pins.get(currentAccount().jid);
  if (!session || !own) return;
  const attrs = {
    ...placeAttrs({ ...position, ...ownLook(DEFAULT_ICON) }),
    ...{ alt: rounded(own.altitude), bat: own.battery, st: session.status, mx: own.maxSpeed },
  };
  tell(geoElement('geo-pos', session.id, attrs), life);
}

/** What doesn't arrive is told again soon, or with the next press. */
function tell(element: XmlElement, life?: AbortSignal): void {
  const { session } = useGeoLink.getState();
  if (session) sendGeoElement(session.peer, element, life).catch(() => {});
}
