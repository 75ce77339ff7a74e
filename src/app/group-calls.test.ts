import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { MUJI_NS, noteCallPresence } from '../calls/group/presence';
import { liveRoom } from '../chats/live-rooms';
import { NS, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { callReportLines } from '../media/peer/report';
import { showPublishedDevices } from '../omemo/devices-to-check';
import { saveRoomRecipients } from '../omemo/room-recipients';
import { useSettings } from '../platform/settings';
import { getXmpp } from '../session/runtime';
import { sharedServer } from '../session/testing';
import {
  approveMembers,
  callController,
  currentAccount,
  isMucSendReady,
  leave,
  removeFromRoom,
  roomCallManager,
  startClient,
} from './testing/client';
import { isLoud, LIMIT, makeGroup } from './testing/group';
import { watchWhatOpens } from './testing/what-is-open';

const { tracks, whatIsOpen } = watchWhatOpens();
let family: Awaited<ReturnType<typeof makeGroup>>;

beforeAll(async () => {
  startClient();
  family = await makeGroup(await sharedServer(), 2);
}, 90_000);
afterEach(async () => {
  await Promise.all(family.managers.map((manager) => manager.leave()));
  expect(whatIsOpen()).toEqual([]);
});
afterAll(async () => {
  await leave();
  family.remove();
});

it('connects all who come at the same moment, each with each other once', async () => {
  const { room, managers } = family;
  for (let round = 1; round <= 3; round++) {
    await Promise.all(managers.map((manager) => manager.join(room, { silent: true })));
    await allTalk(managers);
    const heard = managers.flatMap((manager) => manager.snapshot()?.peers ?? []);
    await Promise.all(heard.map(({ stream }) => isLoud(stream)));
    await Promise.all(managers.map((manager) => manager.leave()));
    await vi.waitFor(() => expect(liveRoom(room).callers.size).toBe(0), LIMIT);
  }
});

it('lets people talk on while the line to the server is gone', async () => {
  const { room, managers, link } = family;
  for (const manager of managers) await manager.join(room, { silent: true });
  await allTalk(managers);
  const streams = () => roomCallManager.snapshot()?.peers.map(({ stream }) => stream);
  const before = streams();

  await link.cut();
  await vi.waitFor(() => expect(roomCallManager.reconnecting).toBe(true), LIMIT);
  // A server that ends says of everybody that they have left.
  const from = `${room}/${roomCallManager.snapshot()?.peers[0]?.nick}`;
  noteCallPresence(xml('presence', { from, type: 'unavailable' }));
  await sleep(5_000);
  const stillHeard = { state: 'active', isLost: false, platform: 'web' };
  expect(roomCallManager.snapshot()?.peers).toMatchObject([stillHeard, stillHeard]);
  await link.restore();
  await vi.waitFor(() => expect(roomCallManager.reconnecting).toBe(false), LIMIT);
  await allTalk(managers);
  expect(streams()).toEqual(before);
  for (const manager of managers) expect(manager.snapshot()?.peers).toHaveLength(2);
  expect(liveRoom(room).callers.size).toBe(3);
});

it('offers a new path to whoever comes back and isn’t heard', async () => {
  const { room, managers } = family;
  for (const manager of managers) await manager.join(room, { silent: true });
  await allTalk(managers);
  const nick = roomCallManager.snapshot()?.peers[0]?.nick;
  const from = `${room}/${nick}`;
  const old = { source: 1, rtpTimestamp: 1, timestamp: 0 };
  vi.spyOn(RTCRtpReceiver.prototype, 'getSynchronizationSources').mockReturnValue([old]);
  noteCallPresence(xml('presence', { from, type: 'unavailable' }));
  noteCallPresence(xml('presence', { from }, xml('muji', { xmlns: MUJI_NS })));
  const offer = expect.stringContaining(`${nick}: → transport-replace`);
  const isOffered = () =>
    expect(callReportLines()).toContainEqual(expect.objectContaining({ text: offer }));
  await vi.waitFor(isOffered, LIMIT).finally(() => vi.restoreAllMocks());
});

it('connects whoever comes in the moment in which the line breaks', async () => {
  const { room, managers, link } = family;
  const [, ...others] = managers;
  for (const manager of others) await manager.join(room, { silent: true });
  await roomCallManager.join(room, { silent: true });
  await link.cut();
  await vi.waitFor(() => expect(roomCallManager.reconnecting).toBe(true), LIMIT);
  await sleep(1_000);
  await link.restore();
  await allTalk(managers);
});

it('lets somebody listen first and speak later, also when no microphone opens at first', async () => {
  const { room, managers } = family;
  const [, papa] = managers;
  await roomCallManager.join(room, { silent: true, listenOnly: true });
  await papa?.join(room, { silent: true });
  const isMuted = () => papa?.snapshot()?.peers.map((peer) => peer.isMuted);
  await vi.waitFor(() => expect(papa?.snapshot()?.peers[0]?.state).toBe('active'), LIMIT);
  expect(isMuted()).toEqual([true]);
  const refusal = new DOMException('', 'NotAllowedError');
  const capture = vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(refusal);
  roomCallManager.setMicOn(true);
  await vi.waitFor(() => expect(capture).toHaveBeenCalled(), LIMIT);
  await sleep(100);
  expect(roomCallManager.isMicOn()).toBe(false);
  capture.mockRestore();
  roomCallManager.setMicOn(true);
  const isOn = (state: boolean) =>
    vi.waitFor(() => expect(roomCallManager.isMicOn()).toBe(state), LIMIT);
  await isOn(true);
  await isLoud(papa?.snapshot()?.peers[0]?.stream ?? null);

  // Somebody pulls it out, and the browser doesn't say when it is back.
  const unplugged = vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(refusal);
  tracks().at(-1)?.stop();
  tracks().at(-1)?.dispatchEvent(new Event('ended'));
  await isOn(false);
  unplugged.mockRestore();
  roomCallManager.setMicOn(true);
  await isOn(true);
  await isLoud(papa?.snapshot()?.peers[0]?.stream ?? null);
  await vi.waitFor(() => expect(isMuted()).toEqual([false]), LIMIT);
});

it('lets people talk on when the user decides about a device of somebody else', async () => {
  const { room, managers, clients } = family;
  const papa = clients[0]?.currentAccount().jid;
  if (!papa) throw new Error('nobody is there');
  // A phone that was stolen long ago.
  const omemoDeviceTrust = { [`roster:${papa}:77`]: 'blind', [`${papa}:77`]: 'untrusted' };
  useSettings.getState().patch({
    omemoDeviceTrust: { ...useSettings.getState().omemoDeviceTrust, ...omemoDeviceTrust },
  });
  showPublishedDevices(papa, [77]);
  await Promise.all(managers.map((manager) => manager.join(room, { silent: true })));
  await allTalk(managers);
  roomCallManager.noteTrust();
  const isActive = { state: 'active' };
  expect(roomCallManager.snapshot()?.peers).toMatchObject([isActive, isActive]);
  showPublishedDevices(papa, null);
});

it('calls the others once they may read it', async () => {
  const { room, clients } = family;
  const papa = clients[0]?.currentAccount().jid ?? currentAccount().jid;
  const sent = () =>
    useSession
      .getState()
      .messagesWith(room)
      .filter(({ receipt }) => receipt !== 'sending');
  saveRoomRecipients(currentAccount().jid, room, []);
  await roomCallManager.join(room);
  expect(sent()).toEqual([]);
  // He has never opened the application.
  showPublishedDevices(papa, []);
  approveMembers(room);
  expect(sent()).toEqual([]);
  showPublishedDevices(papa, null);
  roomCallManager.noteTrust();
  await vi.waitFor(() => expect(sent()).toMatchObject([{ sendError: undefined }]), LIMIT);
});

it('hears nothing of a call between two, and has the microphone back as it was', async () => {
  const { room, managers, clients } = family;
  const papa = clients[0]?.currentAccount().jid;
  if (!papa) throw new Error('nobody is there');
  await Promise.all(managers.map((manager) => manager.join(room, { silent: true })));
  for (const wasOn of [true, false]) {
    roomCallManager.setMicOn(wasOn);
    await callController.startOutgoing(papa, ['audio']);
    expect(roomCallManager.heldByPersonalCall).toBe(true);
    expect(roomCallManager.isMicOn()).toBe(false);
    await callController.hangup();
    await vi.waitFor(() => expect(roomCallManager.heldByPersonalCall).toBe(false), LIMIT);
    expect(roomCallManager.isMicOn()).toBe(wasOn);
  }
});

it('ends at once for somebody who is removed from the group', async () => {
  const { room, managers, clients } = family;
  const [papa, olya] = clients;
  if (!papa || !olya) throw new Error('nobody is there');
  await Promise.all(managers.map((manager) => manager.join(room, { silent: true })));
  await allTalk(managers);

  await removeFromRoom(room, olya.currentAccount().jid);
  await vi.waitFor(() => expect(olya.roomCallManager.snapshot()).toBeNull(), LIMIT);
  await allTalk([roomCallManager, papa.roomCallManager]);
});

it('ends for somebody who has hidden from the room before he is removed from it', async () => {
  const { room, managers, clients, link } = family;
  const papa = clients[0];
  if (!papa) throw new Error('nobody is there');
  const two = managers.slice(0, 2);
  await Promise.all(two.map((manager) => manager.join(room, { silent: true })));
  await allTalk(two);
  await makeOwner(room, papa.currentAccount().jid);
  // His own program hears nothing of it, and goes on listening.
  await link.freeze('server');
  const to = `${room}/${roomCallManager.snapshot()?.myNick}`;
  await getXmpp()?.send(xml('presence', { to, type: 'unavailable' }));
  const heard = () => papa.roomCallManager.snapshot()?.peers;
  await sleep(2_000);
  expect(heard()).toMatchObject([{ state: 'active' }]);
  await papa.removeFromRoom(room, currentAccount().jid);
  await vi.waitFor(() => expect(heard()).toEqual([]), { timeout: 4_000 });
  await papa.inviteToRoom(room, currentAccount().jid);
  await link.restore();
  await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true), LIMIT);
});

it('has nobody in it who has closed the page', async () => {
  const { room, clients } = family;
  const papa = clients[0]?.roomCallManager;
  for (const manager of [roomCallManager, papa]) await manager?.join(room, { silent: true });
  await vi.waitFor(() => expect(papa?.snapshot()?.peers[0]?.state).toBe('active'), LIMIT);
  window.dispatchEvent(new Event('pagehide'));
  await vi.waitFor(() => expect(papa?.snapshot()?.peers).toEqual([]), { timeout: 4_000 });
});

it('ends for whoever deletes the chat, and the others see that at once', async () => {
  const { room, clients } = family;
  const papa = clients[0]?.roomCallManager;
  for (const manager of [roomCallManager, papa]) await manager?.join(room, { silent: true });
  const states = () => papa?.snapshot()?.peers.map(({ state }) => state);
  await vi.waitFor(() => expect(states()).toEqual(['active']), LIMIT);
  const seen: unknown[] = [];
  const stop = papa?.on(() => seen.push(states()));
  useSession.getState().removeChatLocal(room);
  expect(roomCallManager.snapshot()).toBeNull();
  await vi.waitFor(() => expect(states()).toEqual([]), { timeout: 4_000 });
  stop?.();
  expect(seen).not.toContainEqual(['connecting']);
});

async function allTalk(managers: (typeof family)['managers']): Promise<void> {
  const talk = Array.from({ length: managers.length - 1 }, () => 'active');
  for (const manager of managers) {
    const states = () => manager.snapshot()?.peers.map(({ state, error }) => error ?? state);
    await vi.waitFor(() => expect(states()).toEqual(talk), LIMIT);
  }
}

function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

async function makeOwner(room: string, jid: string): Promise<void> {
  const item = xml('item', { affiliation: 'owner', jid });
  const query = xml('query', { xmlns: NS.MUC_ADMIN }, item);
  await getXmpp()?.iqCaller.request(xml('iq', { type: 'set', to: room, id: 'own' }, query));
}
