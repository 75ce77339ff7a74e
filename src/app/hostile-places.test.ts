import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { BareJid } from '../common/jid';
import { setGeoDenied, setGeoSharing } from '../location/choice';
import { startDevice } from '../omemo/testing/devices';
import { householdAccounts, sharedServer } from '../session/testing';
import { CONTROL_NS } from '../signals/kinds';
import { leave, logIn, startClient } from './testing/client';

const LIMIT = { timeout: 40_000 };

beforeAll(startClient);
afterAll(leave);

it('tells nobody where the user is whom they have excluded a moment before', async () => {
  const server = await sharedServer();
  const { mama, papa, stranger: uncle } = await householdAccounts();
  await server.addContacts(mama.user, [{ jid: uncle.jid }]);
  await server.addContacts(uncle.user, [{ jid: mama.jid }]);
  const devices = [await startDevice(papa, 'phone'), await startDevice(uncle, 'phone')];
  const told = new Set<BareJid>();
  for (const { client, account } of devices) {
    client.on('stanza', (stanza) => {
      if (stanza.getChild('control', CONTROL_NS)?.attrs.kind === 'geo') told.add(account.jid);
    });
  }
  const coords = { latitude: 55.75, longitude: 37.62, accuracy: 10 } as GeolocationCoordinates;
  vi.spyOn(navigator.geolocation, 'watchPosition').mockImplementation((tell) => {
    setTimeout(() => tell({ coords, timestamp: 0 } as GeolocationPosition));
    return 1;
  });
  await logIn(mama);

  setGeoSharing(true);
  await vi.waitFor(() => expect(told.size).toBe(1), LIMIT);
  const first = [...told];
  for (const { account } of devices) setGeoDenied(account.jid, !told.has(account.jid));
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  expect([...told]).toEqual(first);
  setGeoSharing(false);
  for (const device of devices) await device.stop();
});
