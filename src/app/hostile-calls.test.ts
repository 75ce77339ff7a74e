import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { MUJI_NS } from '../calls/group/presence';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { omemoManager } from '../omemo/manager';
import { startDevice } from '../omemo/testing/devices';
import { deviceTrust, setDeviceTrust } from '../omemo/trust';
import { connectPeer, householdAccounts, startServer } from '../session/testing';
import {
  approveMembers,
  createMucRoom,
  inviteToRoom,
  isMucSendReady,
  leave,
  logIn,
  roomCallManager,
  startClient,
} from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 40_000, interval: 50 };

beforeAll(startClient);
afterAll(leave);

it('goes on with somebody whose name another has taken while the line was gone', async () => {
  const server = await startServer();
  const { mama, papa, stranger: evil } = await householdAccounts(server);
  const papas = await openClientFrame();
  const link = await server.openLink();
  await Promise.all([logIn({ ...mama, wsUrl: link.wsUrl }), papas.client.logIn(papa)]);
  const room = await createMucRoom('Семья');
  for (const { jid } of [papa, evil]) await inviteToRoom(room, jid);
  await vi.waitFor(() => expect(papas.client.isMucSendReady(room)).toBe(true), LIMIT);
  approveMembers(room);
  papas.client.approveMembers(room);
  const managers = [roomCallManager, papas.client.roomCallManager];
  for (const manager of managers) await manager.join(room, { silent: true });
  const heard = () =>
    managers.map((manager) =>
      manager.snapshot()?.peers.map(({ person, state }) => `${person} ${state}`),
    );
  const both = [[`${papa.jid} active`], [`${mama.jid} active`]];
  await vi.waitFor(() => expect(heard()).toEqual(both), LIMIT);

  const nick = roomCallManager.snapshot()?.myNick;
  const phone = await connectPeer(evil);
  await server.closeSessions(mama.user);
  await link.cut();
  await vi.waitFor(async () => expect(await server.sessions(mama.user)).toEqual([]), LIMIT);
  await phone.send(xml('presence', { to: `${room}/${nick}` }, xml('x', { xmlns: NS.MUC })));
  // The room answers in order.
  const question = xml('iq', { type: 'get', to: room }, xml('query', { xmlns: NS.DISCO_INFO }));
  await phone.iqCaller.request(question);
  await link.restore();
  await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true), LIMIT);
  await vi.waitFor(() => expect(heard()).toEqual(both), LIMIT);
  await phone.stop();
  papas.remove();
});

it.each([
  ['the user trusts no more', 'Вы не доверяете этому устройству'],
  ['its owner has taken off the list', expect.any(String)],
])('ends for a device that %s', async (why, error) => {
  const { mama, papa } = await householdAccounts();
  const papas = await openClientFrame();
  await Promise.all([logIn(mama), papas.client.logIn(papa)]);
  const room = await createMucRoom(`Семья ${mama.user}`);
  await inviteToRoom(room, papa.jid);
  await vi.waitFor(() => expect(papas.client.isMucSendReady(room)).toBe(true), LIMIT);
  approveMembers(room);
  papas.client.approveMembers(room);
  const managers = [roomCallManager, papas.client.roomCallManager];
  for (const manager of managers) await manager.join(room, { silent: true });
  const states = () => managers.map((manager) => manager.snapshot()?.peers[0]?.state);
  await vi.waitFor(() => expect(states()).toEqual(['active', 'active']), LIMIT);

  const taken = vi.spyOn(RTCPeerConnection.prototype, 'setRemoteDescription').mockClear();
  for (const { deviceId } of await omemoManager.listContactDevices(papa.jid)) {
    if (why.startsWith('its')) deviceTrust.sendDeviceAway(papa.jid, deviceId);
    else setDeviceTrust(papa.jid, deviceId, 'untrusted');
  }
  await vi.waitFor(() => expect(states()[0]).toBe('failed'), LIMIT);
  // He calls anew, and whoever took that would open a way for his own voice.
  await new Promise((resolve) => setTimeout(resolve, 10_000));
  expect(roomCallManager.snapshot()?.peers).toMatchObject([{ state: 'failed', error }]);
  expect(taken).not.toHaveBeenCalled();
  papas.remove();
});

it('calls nobody anew each time who comes and goes all the time', async () => {
  const { mama, papa } = await householdAccounts();
  const evil = await startDevice(papa, 'phone');
  await logIn(mama);
  const room = await createMucRoom(`Семья ${mama.user}`);
  await inviteToRoom(room, papa.jid);
  approveMembers(room);
  // The one with the higher name calls.
  const to = `${room}/A`;
  const show = (...more: XmlElement[]) => evil.client.send(xml('presence', { to }, more));
  await show(xml('x', { xmlns: NS.MUC }));
  await roomCallManager.join(room, { silent: true });
  let calls = 0;
  evil.client.on('stanza', (stanza) => {
    calls += stanza.is('iq') && stanza.attrs.type === 'set' ? 1 : 0;
  });
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  for (let round = 0; round < 30; round++) {
    await show(xml('muji', { xmlns: MUJI_NS }));
    await pause(50);
    await show();
    await pause(20);
  }
  expect(calls).toBeLessThanOrEqual(5);
  await show(xml('muji', { xmlns: MUJI_NS }));
  const before = calls;
  await vi.waitFor(() => expect(calls).toBeGreaterThan(before), LIMIT);
  await evil.stop();
});
