import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { devicesOf, liveRoom } from '../chats/live-rooms';
import { omemoManager } from '../omemo/manager';
import { connectPeer, householdAccounts } from '../session/testing';
import {
  addContact,
  contactOf,
  createMucRoom,
  inviteToRoom,
  leave,
  logIn,
  sendChatMessage,
  startClient,
} from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };

beforeEach(startClient);
afterEach(leave);

it('brings people into a group who accept the contact only after the invitation', async () => {
  const { mama, stranger: baba } = await householdAccounts();
  const frame = await openClientFrame();
  await Promise.all([logIn(mama), frame.client.logIn(baba)]);
  await addContact(baba.jid);
  const room = await createMucRoom(`Семья ${mama.user}`);
  await inviteToRoom(room, baba.jid);
  await sendChatMessage(baba.jid, 'Прими меня!');
  await vi.waitFor(() => expect(frame.client.messagesWith(mama)).toHaveLength(1), LIMIT);
  expect(frame.client.contactOf(room)).toBeUndefined();

  await frame.client.leave();
  await frame.restart();
  await frame.client.logIn(baba);
  await vi.waitFor(() => expect(frame.client.requests()).toEqual([mama.jid]), LIMIT);
  await frame.client.acceptSubRequest(mama.jid);
  await vi.waitFor(() => expect(frame.client.isMucSendReady(room)).toBe(true), LIMIT);
  await frame.client.leave();
  await frame.client.logIn(baba);
  await vi.waitFor(() => expect(frame.client.isMucSendReady(room)).toBe(true), LIMIT);
  frame.remove();
});

it('shows at the very first login who is there', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await connectPeer(papa);
  await logIn(mama);
  await vi.waitFor(() => expect(devicesOf(papa.jid)).toHaveLength(1), LIMIT);
  await phone.stop();
});

it('sends nothing that somebody could not read who has joined in the meantime', async () => {
  const { mama, papa, stranger: baba } = await householdAccounts();
  const frame = await openClientFrame();
  await Promise.all([logIn(mama), frame.client.logIn(papa)]);
  const room = await createMucRoom(`Семья ${mama.user}`);
  await inviteToRoom(room, papa.jid);
  await vi.waitFor(() => expect(liveRoom(room).occupants.size).toBe(2), LIMIT);

  const { encryptMessage } = omemoManager;
  omemoManager.encryptMessage = async (...message) => {
    const sealed = await encryptMessage(...message);
    await inviteToRoom(room, baba.jid);
    await vi.waitFor(() => expect(contactOf(room)?.mucMembers).toHaveLength(3), LIMIT);
    return sealed;
  };
  const sending = sendChatMessage(room, 'Всем привет', { queue: false });
  await expect(sending).rejects.toThrow('Список участников изменился');
  frame.remove();
});
