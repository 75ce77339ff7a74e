import { afterAll, expect, it, vi } from 'vitest';
import type { BareJid } from '../common/jid';
import { householdAccounts, startServer } from '../session/testing';
import { openDeviceFrame } from './testing/frame';

const LIMIT = { timeout: 40_000, interval: 50 };
const PIN = '4071';

type Device = Awaited<ReturnType<typeof openDeviceFrame>>;

const devices: Device[] = [];

afterAll(async () => {
  await Promise.all(devices.map(({ client }) => client.leave()));
  for (const device of devices) device.remove();
});

it('lets three people with two devices each live with two cabins for a week', {
  timeout: 200_000,
}, async () => {
  const server = await startServer({ isFrugal: true });
  const { mama, papa, stranger: olya } = await householdAccounts(server);
  const everybody = [mama, papa, olya];
  for (const { user } of everybody) {
    const others = everybody.filter((other) => other.user !== user);
    await server.addContacts(
      user,
      others.map(({ jid }) => ({ jid })),
    );
  }
  const openAll = () => Promise.all(everybody.map(() => openDeviceFrame()));
  const [mamas, papas, olyas] = await openAll();
  const [mamasPhone, papasPhone, olyasPhone] = await openAll();
  if (!mamas || !papas || !olyas || !mamasPhone || !papasPhone || !olyasPhone) throw new Error();
  const owners = new Map([
    [mamas, mama],
    [papas, papa],
    [olyas, olya],
    [mamasPhone, mama],
    [papasPhone, papa],
    [olyasPhone, olya],
  ]);
  devices.push(...owners.keys());
  const logIn = async (device: Device) => {
    const owner = owners.get(device);
    if (owner) await device.client.logIn(owner);
  };
  await Promise.all(devices.map(logIn));
  for (const { client } of devices) {
    for (const { jid } of everybody) await client.approveDevices(jid);
  }
  const lists = async (of: Device[], ...names: string[]) => {
    for (const { client } of of) {
      const read = () => client.knownCabins().map(client.cabinName).sort();
      await vi.waitFor(() => expect(read()).toEqual(names), LIMIT);
    }
  };
  const comeIn = async (room: BareJid, ...coming: Device[]) => {
    for (const { client } of coming) {
      expect(await client.cabinDirectory.join(room)).toBe(true);
      client.approveMembers(room);
    }
  };
  const hear = async (...talking: Device[]) => {
    const all = Array.from({ length: talking.length - 1 }, () => 'active');
    for (const { client } of talking) {
      const peers = () => client.roomCallManager.snapshot()?.peers.map(({ state }) => state);
      await vi.waitFor(() => expect(peers()).toEqual(all), LIMIT);
    }
  };

  // Monday.
  const see = [papa.jid, olya.jid];
  const kitchen = await mamas.client.cabinDirectory.create('Кухня', { pin: PIN, see });
  if (!kitchen) throw new Error('no cabin');
  await lists(devices, 'Кухня');
  await comeIn(kitchen, papasPhone, olyas);
  await hear(mamas, papasPhone, olyas);
  await comeIn(kitchen, papas);
  await hear(mamas, papasPhone, olyas, papas);
  await Promise.all([mamas, papasPhone, papas].map(({ client }) => client.cabinDirectory.leave()));

  // Tuesday: a second one, which Оля doesn't see.
  const garage = await papas.client.cabinDirectory.create('Гараж', { pin: PIN, see: [mama.jid] });
  if (!garage) throw new Error('no cabin');
  await lists([mamas, mamasPhone, papas, papasPhone], 'Гараж', 'Кухня');
  await lists([olyas, olyasPhone], 'Кухня');
  await comeIn(garage, mamasPhone);
  await hear(papas, mamasPhone);

  // Wednesday: some devices start anew, and one logs out.
  await Promise.all([mamas.restart(), olyasPhone.restart(), papasPhone.client.leave()]);
  await Promise.all([mamas, olyasPhone, papasPhone].map(logIn));
  await lists([mamas, papasPhone], 'Гараж', 'Кухня');
  await lists([olyasPhone], 'Кухня');
  await hear(papas, mamasPhone);

  // Thursday: Оля has to go in the middle of a talk, and is asked back.
  await comeIn(kitchen, mamas);
  await hear(mamas, olyas);
  await mamas.client.revokeRoomAccess(kitchen, olya.jid);
  await lists([olyas, olyasPhone]);
  expect(olyas.client.roomCallManager.snapshot()).toBeNull();
  await mamas.client.cabinDirectory.invite(kitchen, olya.jid);
  await lists([olyas, olyasPhone], 'Кухня');
  await comeIn(kitchen, olyasPhone);
  await hear(mamas, olyasPhone);

  // Sunday: what the server forgets changes nothing, and what its owner deletes is gone for all.
  await server.cleanUpAfter(7);
  await papasPhone.client.leave();
  const removal = papas.client.cabinDirectory.remove(garage);
  papas.client.answerQuestion(true);
  expect(await removal).toBe(true);
  await logIn(papasPhone);
  await lists(devices, 'Кухня');
  expect(mamasPhone.client.useOpenCabin.getState().cabin).toBeNull();
  await hear(mamas, olyasPhone);
});
