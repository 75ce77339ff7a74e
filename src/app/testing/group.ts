// For tests only: a group of people who have agreed to each other, each on a device of his own.
import { vi } from 'vitest';
import { liveRoom } from '../../chats/live-rooms';
import { householdAccounts, type TestServer } from '../../session/testing';
import {
  approveMembers,
  createMucRoom,
  createMusicRoom,
  inviteToRoom,
  logIn,
  measureAmplitude,
  roomCallManager,
} from './client';
import { openDeviceFrame } from './frame';

export const LIMIT = { timeout: 40_000, interval: 50 };

type Manager = Pick<typeof roomCallManager, 'join' | 'leave' | 'snapshot'>;

/** Mama's group or cabin here, on a line that can break, with so many others. */
export async function makeGroup(
  server: TestServer,
  others: 2 | 3,
  kind: 'group' | 'cabin' = 'group',
) {
  const { mama, papa, stranger } = await householdAccounts(server);
  const { papa: uncle } = await householdAccounts(server);
  const people = [papa, stranger, uncle].slice(0, others);
  for (const { user } of people) {
    await server.addContacts(user, [{ jid: mama.jid, name: 'Мама' }]);
  }
  const frames = await Promise.all(people.map(openDeviceFrame));
  const clients = frames.map(({ client }) => client);
  const link = await server.openLink();
  await logIn({ ...mama, wsUrl: link.wsUrl });
  await Promise.all(people.map((person, index) => clients[index]?.logIn(person)));
  const create = kind === 'group' ? createMucRoom : createMusicRoom;
  const room = await create(`Семья ${mama.user}`);
  for (const { jid } of people) await inviteToRoom(room, jid);
  for (const client of clients) {
    if (kind === 'cabin') await client.enterCabin(room);
    await vi.waitUntil(() => client.isMucSendReady(room), LIMIT);
  }
  await vi.waitUntil(() => liveRoom(room).occupants.size === others + 1, LIMIT);
  for (const approve of [approveMembers, ...clients.map((client) => client.approveMembers)]) {
    approve(room);
  }
  const managers: Manager[] = [roomCallManager, ...clients.map((client) => client.roomCallManager)];
  const remove = () => {
    for (const frame of frames) frame.remove();
  };
  return { room, clients, managers, link, remove };
}

/** Resolves once something is heard in it. */
export async function isLoud(stream: MediaStream | null): Promise<void> {
  if (!stream) throw new Error('nothing is heard');
  // Browsers decode only what somebody listens to.
  void Object.assign(new Audio(), { srcObject: stream }).play();
  const { read, stop } = measureAmplitude(stream);
  await vi.waitUntil(() => read() > 0.01, LIMIT).finally(stop);
}
