import { afterEach, beforeEach, expect, it } from 'vitest';
import { xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { saveRoomRecipients } from '../omemo/room-recipients';
import { geoElement, PEOPLE_GEO_SESSION } from './elements';
import { takeGeoControl } from './receive';
import { dismissGeoAsk } from './session';
import { useGeoLink, usePeoplePins } from './state';

const PAPA = bareJid('papa@household.test');
const OLYA = bareJid('olya@household.test');
const ME = bareJid('anna@household.test');
const BORIS = bareJid('boris@household.test');
const ROOM = bareJid('family@groups.household.test');

beforeEach(() => {
  useSession.getState().setOnline('mama@household.test/desk');
  const contacts = [PAPA, OLYA].map((jid) => ({ jid, name: jid, subscription: 'both' as const }));
  useSession.getState().setContacts(contacts);
});
afterEach(() => useSession.getState().reset());

it('puts a question to the user once, and none in the place of another', () => {
  const ask = (from: string) =>
    takeGeoControl(xml('message', { from: `${from}/phone` }, geoElement('geo-ask', 'g1')), 0);
  const asking = () => useGeoLink.getState().ask?.from;
  ask(PAPA);
  ask(OLYA);
  expect(asking()).toBe(PAPA);
  dismissGeoAsk();
  expect(asking()).toBe(OLYA);
  ask(PAPA);
  dismissGeoAsk();
  expect(asking()).toBeUndefined();
});

it('stops asking when another device of the user has the answer, and for nobody else', () => {
  const take = (from: string, name: 'geo-ask' | 'geo-ok') =>
    takeGeoControl(xml('message', { from }, geoElement(name, 'g2')), 0);
  const isAsking = () => useGeoLink.getState().ask !== null;
  take(`${PAPA}/phone`, 'geo-ask');
  take(`${OLYA}/phone`, 'geo-ok');
  expect(isAsking()).toBe(true);
  take('mama@household.test/phone', 'geo-ok');
  expect(isAsking()).toBe(false);
});

it('tells of a yes whoever has closed the map meanwhile, and only of that', () => {
  const session = { peer: PAPA, id: 'g1', isSharing: false, status: '', meet: null } as const;
  const agree = (from: string, id: string) => {
    takeGeoControl(xml('message', { from: `${from}/phone` }, geoElement('geo-ok', id)), 0);
    return document.querySelector<HTMLElement>('.toast button');
  };
  useGeoLink.setState({ session: { ...session, isOpen: false, pins: new Map() } });
  expect(agree(PAPA, 'g0') ?? agree(OLYA, 'g1')).toBeNull();
  agree(PAPA, 'g1')?.click();
  expect(useGeoLink.getState().session?.isOpen).toBe(true);
});

it('shows whoever still tells all their people, when they end a session', () => {
  const tell = (name: 'geo-pos' | 'geo-off', session: string) => {
    const place = geoElement(name, session, { lat: 55, lon: 37 });
    takeGeoControl(xml('message', { from: `${PAPA}/phone` }, place), 0);
    return usePeoplePins.getState().pins.get(PAPA)?.isSharing;
  };
  tell('geo-pos', PEOPLE_GEO_SESSION);
  tell('geo-pos', 'g1');
  expect(tell('geo-off', 'g1')).toBe(true);
  expect(tell('geo-off', PEOPLE_GEO_SESSION)).toBe(false);
});

it('changes the map of a group only by what all in it hear', () => {
  const session = useSession.getState();
  session.setOnline(`${ME}/desk`);
  session.setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  session.setMucOccupant(ROOM, 'boris', true, BORIS);
  saveRoomRecipients(ME, ROOM, [BORIS]);
  useGeoLink.setState({
    session: {
      ...{ peer: ROOM, id: 'g1', isOpen: true, isSharing: false, status: '', meet: null },
      pins: new Map(),
    },
  });
  const meetAt = (type: string, lat: number) => {
    const meet = geoElement('geo-meet', 'g1', { lat, lon: 37 });
    takeGeoControl(xml('message', { type, from: `${ROOM}/boris` }, meet), 0);
    return useGeoLink.getState().session?.meet;
  };
  expect(meetAt('groupchat', 55)).toEqual({ lat: 55, lon: 37, by: BORIS });
  expect(meetAt('chat', 56)).toEqual({ lat: 55, lon: 37, by: BORIS });
});
