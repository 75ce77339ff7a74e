import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { liveRoom } from '../chats/live-rooms';
import type { BareJid } from '../common/jid';
import { householdAccounts, sharedServer } from '../session/testing';
import {
  approveMembers,
  createMucRoom,
  inviteToRoom,
  leave,
  logIn,
  measureAmplitude,
  removeFromRoom,
  roomCallManager,
  startClient,
} from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 40_000, interval: 50 };

type Client = typeof import('./testing/client');

beforeEach(startClient);
afterEach(leave);

it('lets everybody in a group hear everybody, and whoever is removed nobody', async () => {
  const { room, others, remove } = await makeGroup();
  const [papa, olya] = others as [Client, Client];
  const managers = [roomCallManager, ...others.map((client) => client.roomCallManager)];

  await Promise.all(managers.map((manager) => manager.join(room, { silent: true })));
  for (const manager of managers) await vi.waitFor(() => expectTalk(manager, 2), LIMIT);
  const streams = managers.flatMap((manager) => manager.snapshot()?.peers ?? []);
  await Promise.all(streams.map(({ stream }) => isLoud(stream)));

  await removeFromRoom(room, olya.currentAccount().jid);
  await vi.waitFor(() => expect(olya.roomCallManager.snapshot()).toBeNull(), LIMIT);
  for (const manager of [roomCallManager, papa.roomCallManager]) {
    await vi.waitFor(() => expectTalk(manager, 1), LIMIT);
  }

  await papa.roomCallManager.leave();
  await vi.waitFor(() => expect(roomCallManager.snapshot()?.peers).toEqual([]), LIMIT);
  expect([...liveRoom(room).callers.keys()]).toEqual([roomCallManager.snapshot()?.myNick]);
  await roomCallManager.leave();
  await vi.waitFor(() => expect(liveRoom(room).callers.size).toBe(0), LIMIT);
  remove();
});

/** Mama's group here, with Papa and Olya in pages of their own, and all agreed to each other. */
async function makeGroup() {
  const { mama, papa, stranger: olya } = await householdAccounts();
  await (await sharedServer()).addContacts(olya.user, [{ jid: mama.jid, name: 'Мама' }]);
  const frames = [await openClientFrame(), await openClientFrame()];
  const others = frames.map(({ client }) => client);
  await Promise.all([
    logIn(mama),
    ...others.map((client, index) => client.logIn(index ? olya : papa)),
  ]);
  const room: BareJid = await createMucRoom(`Семья ${mama.user}`);
  for (const { jid } of [papa, olya]) await inviteToRoom(room, jid);
  for (const client of others) {
    await vi.waitFor(() => expect(client.isMucSendReady(room)).toBe(true), LIMIT);
  }
  await vi.waitFor(() => expect(liveRoom(room).occupants.size).toBe(3), LIMIT);
  for (const approve of [approveMembers, ...others.map((client) => client.approveMembers)]) {
    approve(room);
  }
  const remove = () => {
    for (const frame of frames) frame.remove();
  };
  return { room, others, remove };
}

function expectTalk(manager: Pick<typeof roomCallManager, 'snapshot'>, count: number): void {
  const states = manager.snapshot()?.peers.map(({ state, error }) => error ?? state);
  expect(states).toEqual(Array.from({ length: count }, () => 'active'));
}

async function isLoud(stream: MediaStream | null): Promise<void> {
  if (!stream) throw new Error('nothing is heard');
  // Browsers decode only what somebody listens to.
  void Object.assign(new Audio(), { srcObject: stream }).play();
  const { read, stop } = measureAmplitude(stream);
  await vi.waitFor(() => expect(read()).toBeGreaterThan(0.01), LIMIT).finally(stop);
}
