import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { BareJid } from '../common/jid';
import { useQuestion } from '../kit/question';
import { householdAccounts, sharedServer, type TestAccount } from '../session/testing';
import * as here from './testing/client';
import { openClientFrame, openDeviceFrame } from './testing/frame';

const LIMIT = { timeout: 60_000, interval: 50 };

type Frame = Awaited<ReturnType<typeof openClientFrame>>;

beforeEach(here.startClient);
afterEach(here.leave);

/** Everybody has a computer and a phone, and everybody knows everybody. */
async function makeFamily() {
  const server = await sharedServer();
  const { mama, papa, stranger: olya } = await householdAccounts(server);
  await server.addContacts(mama.user, [{ jid: olya.jid, name: 'Оля' }]);
  await server.addContacts(papa.user, [{ jid: olya.jid, name: 'Оля' }]);
  const parents = [mama, papa].map(({ jid }) => ({ jid }));
  await server.addContacts(olya.user, parents);
  const desk: Pick<Frame, 'client'> = { client: here };
  const [phone, papas, papasPhone, olyas, olyasPhone] = await Promise.all([
    openDeviceFrame(),
    openClientFrame(),
    openDeviceFrame(),
    openClientFrame(),
    openDeviceFrame(),
  ]);
  const frames = [phone, papas, papasPhone, olyas, olyasPhone];
  const people: [TestAccount, Pick<Frame, 'client'>[]][] = [
    [mama, [desk, phone]],
    [papa, [papas, papasPhone]],
    [olya, [olyas, olyasPhone]],
  ];
  for (const [account, devices] of people) {
    await Promise.all(devices.map(({ client }) => client.logIn(account)));
  }
  for (const { client } of [desk, ...frames]) {
    for (const [{ jid }] of people) await client.approveDevices(jid);
  }
  const remove = () => {
    for (const frame of frames) frame.remove();
  };
  return { mama, papa, olya, desk, phone, papas, papasPhone, olyas, olyasPhone, remove };
}

async function know(devices: Pick<Frame, 'client'>[], ...names: string[]): Promise<void> {
  for (const [at, { client }] of devices.entries()) {
    const { knownCabins, cabinName } = client;
    const known = () => knownCabins().map(cabinName).sort();
    await vi.waitFor(() => expect(known(), `device ${at}`).toEqual(names), LIMIT);
    // Nor does a look at the rooms bring one back.
    await client.cabinDirectory.refresh();
    expect(known(), `device ${at}`).toEqual(names);
  }
}

it('serves three people with two devices each through a week', { timeout: 300_000 }, async () => {
  const family = await makeFamily();
  const { mama, papa, olya, desk, phone, papas, papasPhone, olyas, olyasPhone } = family;
  const make = async ({ client }: Pick<Frame, 'client'>, name: string, see: BareJid[]) => {
    const room = await client.cabinDirectory.create(name, { pin: '4071', see });
    if (!room) throw new Error('no cabin');
    return room;
  };
  const kitchen = await make(desk, 'Кухня', [papa.jid, olya.jid]);
  await know([desk, phone, papas, papasPhone, olyas, olyasPhone], 'Кухня');
  await make(papasPhone, 'Гараж', [mama.jid]);
  await know([desk, phone, papas, papasPhone], 'Гараж', 'Кухня');

  // Оля goes, while her phone is off, and is asked back.
  await olyasPhone.client.leave();
  olyas.client.deleteChat(kitchen);
  await know([olyas]);
  await vi.waitFor(() => expect(here.contactOf(kitchen)?.mucMembers).toHaveLength(2), LIMIT);
  await olyasPhone.client.logIn(olya);
  await know([olyasPhone]);
  await phone.client.cabinDirectory.invite(kitchen, olya.jid);
  await know([olyas, olyasPhone], 'Кухня');

  await papas.client.leave();
  await papas.restart();
  await papas.client.logIn(papa);
  await know([papas], 'Гараж', 'Кухня');

  // Her access is taken away, while her computer is off.
  await olyas.client.leave();
  await here.revokeRoomAccess(kitchen, olya.jid);
  await know([olyasPhone]);
  await olyas.client.logIn(olya);
  await know([olyas]);

  const removal = desk.client.cabinDirectory.remove(kitchen);
  useQuestion.getState().question?.answer(true);
  expect(await removal).toBe(true);
  await know([desk, phone, papas, papasPhone], 'Гараж');
  await here.leave();
  await here.logIn(mama);
  await know([desk, phone], 'Гараж');
  family.remove();
});
