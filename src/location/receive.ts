import { currentAccount } from '../chats/account';
import { chatName } from '../chats/chat-name';
import { findContact } from '../chats/contact-list';
import { isCabinJid } from '../chats/conversation';
import { withEntry } from '../chats/live-rooms';
import { serverNow } from '../chats/server-clock';
import type { XmlElement } from '../chats/stanza';
import { useSession } from '../chats/store';
import type { BareJid } from '../common/jid';
import { showToast } from '../kit/toast';
import { findRoom, personBehind } from '../signals/people';
import { GEO_NS, PEOPLE_GEO_SESSION, readNumber, readPlace, readSighting } from './elements';
import { isFriend } from './friends';
import { moveOn } from './movement';
import { endSighting, noteSighting } from './people';
import { changeSession, dropAnsweredAsk, noteGeoAsk } from './session';
import { type GeoPin, type GeoStatus, type MeetingPlace, useGeoLink } from './state';

/** Takes what somebody says of their place, or asks of the user's. */
export function takeGeoControl(message: XmlElement, ageMs: number): void {
  const [element] = message.getChildElements().filter(({ attrs }) => attrs.xmlns === GEO_NS);
  const { from = '', type } = message.attrs;
  const person = personBehind(from);
  if (!element || !person) return;
  if (person === currentAccount().jid) {
    if (element.name === 'geo-ok') dropAnsweredAsk(element.attrs.session);
    return;
  }
  const { contacts } = useSession.getState();
  const contact = findContact(contacts, person);
  // What a member says to the user alone isn't for the map that all look at.
  const room = type === 'groupchat' ? findRoom(from)?.jid : undefined;
  // Strangers neither ask nor stand on the map; in a group its members do.
  if (!room && !(contact && isFriend(contact))) return;
  const news: News = { element, person, device: from, ts: serverNow() - ageMs };
  if (element.attrs.session === PEOPLE_GEO_SESSION) takeLivePlace(news, room);
  else takeSessionNews(news, room ?? person);
}

interface News {
  element: XmlElement;
  person: BareJid;
  /** The full address that it comes from. */
  device: string;
  ts: number;
}

function takeLivePlace({ element, person, device, ts }: News, room: BareJid | undefined): void {
  if (room && !isCabinJid(room)) return;
  if (element.name === 'geo-off') endSighting(device, person, 'people');
  const sighting = element.name === 'geo-pos' && readSighting(element, person, ts);
  if (sighting) noteSighting(device, sighting, 'people');
}

/** Only the peer of the running session changes it; all others are just seen on the map of people. */
function takeSessionNews(news: News, peer: BareJid): void {
  const { element, person, device } = news;
  const { session } = useGeoLink.getState();
  const isPeer = session?.peer === peer;
  const { session: id = '' } = element.attrs;
  switch (element.name) {
    case 'geo-ask':
      // Both have asked at the same moment.
      if (isPeer && session.isOpen) changeSession({ id });
      else noteGeoAsk({ peer, from: person, id });
      return;
    case 'geo-ok':
      // Whoever has closed the map does other things, and it doesn't open in their way.
      if (isPeer && session.id === id && !session.isOpen) tellAgreed(person, id);
      return;
    case 'geo-meet':
      if (isPeer) changeSession({ meet: readMeeting(element, person) });
      return;
    case 'geo-status':
      if (isPeer) changePin(person, { status: readStatus(element.attrs.kind) });
      return;
    case 'geo-pos':
      takePlace(news, isPeer);
      return;
    case 'geo-off':
      endSighting(device, person, 'session');
      if (isPeer) changePin(person, { isSharing: false });
  }
}

function tellAgreed(person: BareJid, id: string): void {
  showToast(`${chatName(person)} ждёт вас на карте`, {
    topic: 'geo-ok',
    isSecret: true,
    onPress() {
      if (useGeoLink.getState().session?.id === id) changeSession({ isOpen: true });
    },
  });
}

function readMeeting(element: XmlElement, by: BareJid): MeetingPlace | null {
  const place = element.attrs.off === '1' ? null : readPlace(element);
  return place && { ...place, by };
}

function takePlace({ element, person, device, ts }: News, isPeer: boolean): void {
  const sighting = readSighting(element, person, ts);
  if (!sighting) return;
  const isBest = noteSighting(device, sighting, 'session');
  const { session } = useGeoLink.getState();
  if (!isBest || !isPeer || !session) return;
  const before = session.pins.get(person);
  const pin: GeoPin = {
    ...sighting,
    ...moveOn(before, sighting, readNumber(element, 'mx')),
    status: element.attrs.st === undefined ? (before?.status ?? '') : readStatus(element.attrs.st),
  };
  changeSession({ pins: withEntry(session.pins, person, pin) });
}

function changePin(person: BareJid, changes: Partial<GeoPin>): void {
  const { session } = useGeoLink.getState();
  const pin = session?.pins.get(person);
  if (session && pin) {
    changeSession({ pins: withEntry(session.pins, person, { ...pin, ...changes }) });
  }
}

function readStatus(text: unknown): GeoStatus {
  return text === 'here' || text === 'wait' ? text : '';
}
