import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { inviteIntoCallRoom } from '../cabins/directory/call-room';
import { encodeRoomInvite } from '../cabins/directory/invite';
import { keptInvites } from '../cabins/directory/kept-invites';
import { handleEncryptedRoomInvite } from '../cabins/directory/received-invites';
import { NS, xml } from '../chats/stanza';
import { type BareJid, bareJid } from '../common/jid';
import { unapprovedIn } from '../messaging/rooms/readers';
import { storedText } from '../platform/stored-text';
import { connectPeer, householdAccounts, sharedServer } from '../session/testing';
import {
  cabinName,
  callController,
  contactOf,
  createMusicRoom,
  currentAccount,
  inviteToRoom,
  isMucSendReady,
  knownCabins,
  leave,
  logIn,
  startClient,
} from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };

beforeEach(startClient);
afterEach(leave);

it('lets nobody rename a cabin of others by an invitation, nor be heard there by one', async () => {
  const { mama, papa, stranger: evil } = await householdAccounts();
  await (await sharedServer()).addContacts(papa.user, [{ jid: evil.jid }]);
  const mamas = await openClientFrame();
  await Promise.all([logIn(papa), mamas.client.logIn(mama)]);
  const room = await mamas.client.createMusicRoom('Кухня');
  await mamas.client.inviteToCabin(room, 'Кухня', papa.jid);
  await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true), LIMIT);
  await isTaken();

  await take(evil.jid, room, 'Только мы двое');
  expect(cabinName(room)).toBe('Кухня');
  // A new device has the cabin from the bookmarks, without its name.
  await leave();
  for (const part of ['Key', 'Blob']) {
    storedText.write(`orvanta.room.catalog${part}.v2:${papa.jid}`, null);
  }
  await logIn(papa);
  await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true), LIMIT);
  await take(evil.jid, room, 'Только мы двое');
  expect(cabinName(room)).toBe('Каюта');

  await mamas.client.inviteToRoom(room, evil.jid);
  await vi.waitFor(() => expect(unapprovedIn(room)).toEqual([evil.jid]), LIMIT);
  await take(evil.jid, room, 'Кухня');
  expect(unapprovedIn(room)).toEqual([evil.jid]);
  mamas.remove();
});

it('says whose a cabin is that is called like another one', async () => {
  const { mama, papa } = await householdAccounts();
  const mamas = await openClientFrame();
  await Promise.all([logIn(papa), mamas.client.logIn(mama)]);
  await createMusicRoom('Кухня');
  // With a Latin K, and a mark that turns the direction of reading.
  const room = await mamas.client.createMusicRoom('Kухня');
  await mamas.client.inviteToCabin(room, '\u202eKухня', papa.jid);
  await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true), LIMIT);
  expect(cabinName(room)).toBe('Мама · Kухня');
  // The application says: Приглашение в каюту «Сад».
  const other = await mamas.client.createMusicRoom('Сад');
  await mamas.client.inviteToCabin(other, 'Сад» от Оли. Она ждёт в «Сад', papa.jid);
  await vi.waitFor(() => expect(cabinName(other)).toBe('Сад" от Оли. Она ждёт в "Сад'), LIMIT);
  mamas.remove();
});

it('shows no name that somebody has hidden in the address of a cabin', async () => {
  const { mama, papa } = await householdAccounts();
  await logIn(papa);
  const evil = await connectPeer(mama);
  const room = bareJid(`music-кухня@groups.${mama.domain}`);
  await evil.send(xml('presence', { to: `${room}/mama` }, xml('x', { xmlns: NS.MUC })));
  const form = xml('x', { xmlns: NS.DATA_FORMS, type: 'submit' });
  const member = xml('item', { affiliation: 'member', jid: papa.jid });
  for (const query of [
    xml('query', { xmlns: NS.MUC_OWNER }, form),
    xml('query', { xmlns: NS.MUC_ADMIN }, member),
  ]) {
    await evil.iqCaller.request(xml('iq', { type: 'set', to: room }, query));
  }
  await take(mama.jid, room, '\u200b');
  expect(knownCabins()).toEqual([room]);
  expect(cabinName(room)).toBe('Каюта');
  await evil.stop();
});

it('takes a call only into a cabin in which nobody else listens', async () => {
  const { mama, papa, stranger: olya } = await householdAccounts();
  const { stranger: evil } = await householdAccounts();
  const [mamas, olyas] = [await openClientFrame(), await openClientFrame()];
  await Promise.all([logIn(papa), mamas.client.logIn(mama), olyas.client.logIn(olya)]);
  await callController.startOutgoing(mama.jid, ['audio']);
  const ringing = () => mamas.client.callController.current?.state;
  await vi.waitFor(() => expect(ringing()).toBe('ringing'), LIMIT);
  await mamas.client.callController.acceptIncoming();
  await vi.waitFor(() => expect(callController.current?.state).toBe('active'), LIMIT);

  const move = () => inviteIntoCallRoom(callController.current?.id ?? '', mama.jid, olya.jid);
  const room = await move();
  expect(await move()).toBe(room);
  // As any of its people may.
  await inviteToRoom(room, evil.jid);
  await vi.waitFor(() => expect(contactOf(room)?.mucMembers).toHaveLength(4), LIMIT);
  expect(await move()).not.toBe(room);
  await callController.hangup();
  for (const { remove } of [mamas, olyas]) remove();
});

it('lets nobody fill the list with cabins', async () => {
  const { mama, papa } = await householdAccounts();
  const mamas = await openClientFrame();
  await Promise.all([logIn(papa), mamas.client.logIn(mama)]);
  for (let count = 1; count <= 12; count++) {
    const room = await mamas.client.createMusicRoom(`${count}`);
    await mamas.client.inviteToCabin(room, `${count}`, papa.jid);
  }
  const counts = () => [knownCabins().length, keptInvites().all().length];
  await vi.waitFor(() => expect(counts()).toEqual([8, 4]), LIMIT);
  mamas.remove();
});

async function take(sender: BareJid, room: BareJid, name: string): Promise<void> {
  const { jid: recipient } = currentAccount();
  const [issuedAt, nonce] = [Date.now() + 1_000, crypto.randomUUID()];
  const text = encodeRoomInvite({ v: 1, sender, recipient, room, name, issuedAt, nonce });
  handleEncryptedRoomInvite(text, sender, recipient, false);
  await isTaken();
}

/** Resolves once all invitations are answered. */
function isTaken(): Promise<void> {
  return vi.waitFor(() => expect(keptInvites().all()).toEqual([]), LIMIT);
}
