import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { BareJid } from '../common/jid';
import { householdAccounts, sharedServer } from '../session/testing';
import {
  approveDevices,
  createMusicRoom,
  inviteToCabin,
  leave,
  logIn,
  startClient,
  useCabins,
} from './testing/client';
import { type openClientFrame, openDeviceFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };

type Client = Awaited<ReturnType<typeof openClientFrame>>['client'];

beforeEach(startClient);
afterEach(leave);

/** What a device knows of a cabin. */
const cabinOf = ({ useCabins }: Pick<Client, 'useCabins'>, room: BareJid) =>
  useCabins.getState().cabins.find(({ jid }) => jid === room);

it('tells all devices of two people what a cabin is called, and the server nothing', async () => {
  const server = await sharedServer();
  const { mama, papa } = await householdAccounts(server);
  const link = await server.openLink({ record: true });
  const tablet = await openDeviceFrame();
  const desktop = await openDeviceFrame();
  const phone = await openDeviceFrame();
  await Promise.all([
    logIn({ ...mama, wsUrl: link.wsUrl }),
    tablet.client.logIn(mama),
    desktop.client.logIn(papa),
    phone.client.logIn(papa),
  ]);
  for (const { jid } of [mama, papa]) {
    for (const approve of [
      approveDevices,
      ...[tablet, desktop, phone].map(({ client }) => client.approveDevices),
    ]) {
      await approve(jid);
    }
  }

  const room = await createMusicRoom('Баня у пруда', '4711');
  await inviteToCabin(room, 'Баня у пруда', papa.jid, '4711');
  const cabin = { jid: room, name: 'Баня у пруда', pin: '4711' };
  expect(cabinOf({ useCabins }, room)).toEqual({ ...cabin, members: [papa.jid] });
  const isKnown = (client: Client, members: BareJid[]) =>
    vi.waitFor(() => expect(cabinOf(client, room)).toEqual({ ...cabin, members }), LIMIT);
  await isKnown(tablet.client, [papa.jid]);
  await isKnown(desktop.client, []);
  await isKnown(phone.client, []);

  const heard = (await link.heard()).map(({ text }) => text).join('\n');
  expect(heard).toContain(room);
  expect(heard).not.toMatch(/Баня|4711/);
  for (const { remove } of [tablet, desktop, phone]) remove();
});
