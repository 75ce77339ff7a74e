import { findContact, isRoom } from '../chats/contact-list';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import type { BareJid } from '../common/jid';
import { cutText, oneLine } from '../common/text';
import { sendControl } from '../signals/sealing';
import type { Place } from './mercator';
import { GEO_NICK_MAX, type Sighting } from './state';

export const GEO_NS = 'urn:orvanta:geo:0';
/** What the sharing with all people is called where a session has its id. */
export const PEOPLE_GEO_SESSION = 'family';

/** Nobody keeps places, and the own other devices need none. */
const BESIDE = ['no-store', 'no-copy'].map((hint) => xml(hint, { xmlns: NS.HINTS }));

type Name = 'geo-ask' | 'geo-ok' | 'geo-pos' | 'geo-off' | 'geo-meet' | 'geo-status';

export function geoElement(
  name: Name,
  session: string,
  attrs: Readonly<Record<string, string | number | undefined>> = {},
): XmlElement {
  // What isn't known stands there empty.
  const texts = Object.entries(attrs).map(([key, value]) => [key, String(value ?? '')]);
  return xml(name, { xmlns: GEO_NS, session, ...Object.fromEntries(texts) });
}

/** Resolves once it has left, sealed, unless `life` has ended before. */
export function sendGeoElement(
  peer: BareJid,
  element: XmlElement,
  life?: AbortSignal,
): Promise<void> {
  const isToRoom = isRoom(findContact(useSession.getState().contacts, peer));
  return sendControl('geo', peer, isToRoom ? 'groupchat' : 'chat', element, {
    beside: BESIDE,
    isWanted: () => !life?.aborted,
  });
}

/** How a place is told, whoever it is for. */
export function placeAttrs(sighting: Omit<Sighting, 'person' | 'ts' | 'isSharing'>) {
  const { lat, lon, icon, nick, speed, heading, accuracy } = sighting;
  return { lat, lon, icon, nick, spd: speed, hdg: heading, acc: rounded(accuracy) };
}

export const rounded = (value: number | undefined): number | undefined =>
  value === undefined ? undefined : Math.round(value);

/** null for a place that isn't on the earth. */
export function readPlace(element: XmlElement): Place | null {
  const lat = readNumber(element, 'lat');
  const lon = readNumber(element, 'lon');
  if (lat === undefined || lon === undefined) return null;
  return Math.abs(lat) <= 90 && Math.abs(lon) <= 180 ? { lat, lon } : null;
}

export function readSighting(element: XmlElement, person: BareJid, ts: number): Sighting | null {
  const place = readPlace(element);
  if (!place) return null;
  const { nick = '', icon = '' } = element.attrs;
  const known = {
    speed: readNumber(element, 'spd'),
    heading: readNumber(element, 'hdg'),
    accuracy: readNumber(element, 'acc'),
    altitude: readNumber(element, 'alt'),
    battery: readNumber(element, 'bat'),
  };
  const told = Object.entries(known).filter(([, value]) => value !== undefined);
  return {
    ...{ ...place, person, ts, icon, nick: oneLine(cutText(nick, GEO_NICK_MAX)), isSharing: true },
    ...Object.fromEntries(told),
  };
}

/** An empty attribute is one that isn't there: it must not read as zero. */
export function readNumber({ attrs }: XmlElement, name: string): number | undefined {
  const text = String(attrs[name] ?? '').trim();
  const value = Number(text);
  return text !== '' && Number.isFinite(value) ? value : undefined;
}
