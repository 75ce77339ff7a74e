import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { liveRoom } from '../chats/live-rooms';
import { NS, type XmlElement, xml } from '../chats/stanza';
import type { BareJid } from '../common/jid';
import { isGeoAllowed, setGeoDenied, setGeoSharing } from '../location/choice';
import { geoElement, PEOPLE_GEO_SESSION } from '../location/elements';
import { openGeo, setGeoSessionSharing } from '../location/session';
import { setMembership } from '../messaging/rooms/invitations';
import { startDevice, type TestDevice } from '../omemo/testing/devices';
import { removeFromRoster } from '../session/roster';
import { getLocalJid, requireXmpp } from '../session/runtime';
import { householdAccounts, sharedServer } from '../session/testing';
import { CONTROL_NS } from '../signals/kinds';
import {
  contactOf,
  createMusicRoom,
  inviteToRoom,
  leave,
  logIn,
  musicRoomManager,
  sendControl,
  startClient,
} from './testing/client';
import { openDeviceFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };

/** Who has heard where the user is. */
const told = new Set<BareJid>();

beforeEach(() => {
  startClient();
  told.clear();
  const coords = { latitude: 55.75, longitude: 37.62, accuracy: 10 } as GeolocationCoordinates;
  vi.spyOn(navigator.geolocation, 'watchPosition').mockImplementation((tell) => {
    setTimeout(() => tell({ coords, timestamp: 0 } as GeolocationPosition));
    return 1;
  });
});
afterEach(leave);

it('tells nobody where the user is whom they have excluded a moment before', async () => {
  const server = await sharedServer();
  const { mama, papa, stranger: uncle } = await householdAccounts();
  await server.addContacts(mama.user, [{ jid: uncle.jid }]);
  await server.addContacts(uncle.user, [{ jid: mama.jid }]);
  const devices = [
    await startDevice(papa, 'ruredazidar.phone'),
    await startDevice(uncle, 'ruredazidar.phone'),
  ];
  for (const device of devices) listen(device);
  await logIn(mama);

  setGeoSharing(true);
  await vi.waitFor(() => expect(told.size).toBe(1), LIMIT);
  const first = [...told];
  for (const { account } of devices) setGeoDenied(account.jid, !told.has(account.jid));
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  expect([...told]).toEqual(first);
  for (const device of devices) await device.stop();
});

it('tells nobody in a cabin where the user is before the user has agreed to them', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  const { stranger: uncle } = await householdAccounts();
  const devices = [
    await startDevice(papa, 'ruredazidar.phone'),
    await startDevice(stranger, 'ruredazidar.phone'),
  ];
  for (const device of devices) listen(device);
  await logIn(mama);
  const room = await createMusicRoom('Кухня');
  await setMembership(room, stranger.jid, 'member');
  const enter = xml('presence', { to: `${room}/evil` }, xml('x', { xmlns: NS.MUC }));
  await devices[1]?.client.send(enter);
  await vi.waitFor(() => expect(liveRoom(room).occupants.size).toBe(2), LIMIT);
  musicRoomManager.open(room);

  // Then each person there is told alone.
  setGeoDenied(uncle.jid, true);
  setGeoSharing(true);
  await vi.waitFor(() => expect(told).toContain(papa.jid), LIMIT);
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  expect([...told]).toEqual([papa.jid]);
  for (const device of devices) await device.stop();
});

it('seals no place for somebody excluded who belongs to the cabin and is not there', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  const phone = await startDevice(stranger, 'ruredazidar.phone');
  const types: unknown[] = [];
  listen(phone, ({ attrs }) => types.push(attrs.type));
  await startDevice(papa, 'ruredazidar.phone').then((device) => device.stop());
  await logIn(mama);
  const room = await createMusicRoom('Кухня');
  for (const { jid } of [papa, stranger]) await inviteToRoom(room, jid);
  const enter = xml('presence', { to: `${room}/uncle` }, xml('x', { xmlns: NS.MUC }));
  await phone.client.send(enter);
  await vi.waitFor(() => expect(liveRoom(room).occupants.size).toBe(2), LIMIT);
  musicRoomManager.open(room);
  setGeoDenied(papa.jid, true);
  setGeoSharing(true);
  await vi.waitFor(() => expect(types).toEqual(['chat']), LIMIT);
  await phone.stop();
});

it('tells nobody anything more whom the user has taken off their list', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'ruredazidar.phone');
  listen(phone);
  await logIn(mama);
  openGeo(papa.jid);
  await setGeoSessionSharing(true);
  await vi.waitFor(() => expect(told.size).toBe(1), LIMIT);
  await removeFromRoster(papa.jid);
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  told.clear();
  await new Promise((resolve) => setTimeout(resolve, 7_000));
  expect(told.size).toBe(0);
  await phone.stop();
});

it('tells nobody through a cabin whom the user has given no tick', async () => {
  const server = await sharedServer();
  const { mama, stranger: neighbour } = await householdAccounts();
  const phone = await startDevice(neighbour, 'ruredazidar.phone');
  listen(phone);
  await logIn(mama);
  setGeoSharing(true);
  await server.addContacts(mama.user, [{ jid: neighbour.jid }]);
  await vi.waitFor(() => expect(contactOf(neighbour.jid)).toBeDefined(), LIMIT);
  const room = await createMusicRoom('Кухня');
  await inviteToRoom(room, neighbour.jid);
  await phone.client.send(xml('presence', { to: `${room}/n` }, xml('x', { xmlns: NS.MUC })));
  await vi.waitFor(() => expect(liveRoom(room).occupants.size).toBe(2), LIMIT);
  musicRoomManager.open(room);
  // The place is told again at the latest then.
  await new Promise((resolve) => setTimeout(resolve, 16_000));
  expect(told.size).toBe(0);
  await phone.stop();
});

it('needs another tick for whoever was taken off the list and comes back', async () => {
  const server = await sharedServer();
  const { mama, papa } = await householdAccounts();
  await logIn(mama);
  setGeoSharing(true);
  expect(isGeoAllowed(papa.jid)).toBe(true);
  await removeFromRoster(papa.jid);
  await vi.waitFor(() => expect(contactOf(papa.jid)).toBeUndefined(), LIMIT);
  await server.addContacts(mama.user, [{ jid: papa.jid }]);
  await vi.waitFor(() => expect(contactOf(papa.jid)).toBeDefined(), LIMIT);
  expect(isGeoAllowed(papa.jid)).toBe(false);
});

it('shows no old place that the server says again after a restart', async () => {
  const server = await sharedServer();
  const { mama, papa } = await householdAccounts();
  const papas = await openDeviceFrame();
  await Promise.all([logIn(mama), papas.client.logIn(papa)]);
  const pins = () => papas.client.usePeoplePins.getState().pins.size;
  const send = vi.spyOn(requireXmpp(), 'send');
  const place = geoElement('geo-pos', PEOPLE_GEO_SESSION, { lat: 55, lon: 37, acc: 1 });
  await sendControl('geo', papa.jid, 'chat', place);
  await vi.waitFor(() => expect(pins()).toBe(1), LIMIT);
  const said = send.mock.calls.map(([stanza]) => stanza).find(isOfPlaces);

  await papas.restart();
  await papas.client.logIn(papa);
  // Its time is still right, as it always is when the server tells an old one.
  const from = getLocalJid() ?? '';
  await server.deliver(String(xml('message', { ...said?.attrs, from }, said?.children)));
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  expect(pins()).toBe(0);
  papas.remove();
});

function isOfPlaces(stanza: XmlElement): boolean {
  return stanza.getChild('control', CONTROL_NS)?.attrs.kind === 'geo';
}

function listen({ client, account }: TestDevice, onPlace?: (stanza: XmlElement) => void): void {
  client.on('stanza', (stanza) => {
    if (!isOfPlaces(stanza)) return;
    told.add(account.jid);
    onPlace?.(stanza);
  });
}
