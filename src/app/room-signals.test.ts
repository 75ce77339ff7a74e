import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { liveRoom } from '../chats/live-rooms';
import { NS, newStanzaId, xml } from '../chats/stanza';
import { householdAccounts } from '../session/testing';
import {
  approveMembers,
  createMucRoom,
  inviteToRoom,
  leave,
  logIn,
  sendSealedCallIq,
  startClient,
} from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };

beforeEach(startClient);
afterEach(leave);

it('signals a call to somebody in a room, who answers sealed', async () => {
  const { mama, papa } = await householdAccounts();
  const papas = await openClientFrame();
  await Promise.all([logIn(mama), papas.client.logIn(papa)]);
  const room = await createMucRoom(`Семья ${mama.user}`);
  await inviteToRoom(room, papa.jid);
  await vi.waitFor(() => expect(papas.client.isMucSendReady(room)).toBe(true), LIMIT);
  await vi.waitFor(() => expect(liveRoom(room).occupants.size).toBe(2), LIMIT);
  approveMembers(room);
  papas.client.approveMembers(room);
  const jingle = (action: string) => xml('jingle', { xmlns: NS.JINGLE, action, sid: 's1' });
  const heard: unknown[] = [];
  papas.client.signalsPlan.calls = [
    (iq) => {
      heard.push(iq.getChild('jingle')?.attrs.action);
      const isOffer = iq.getChild('jingle')?.attrs.action === 'session-initiate';
      const answer = isOffer ? jingle('session-accept') : (true as const);
      papas.client.deferCallSignalReply(iq, Promise.resolve(answer));
      return true;
    },
  ];

  const to = `${room}/${papas.client.contactOf(room)?.mucNick}`;
  const ask = (action: string, life?: AbortSignal) =>
    sendSealedCallIq(xml('iq', { type: 'set', to, id: newStanzaId('j') }, jingle(action)), life);
  // A newer offer has taken its place while it was sealed.
  const old = new AbortController();
  const late = ask('session-initiate', old.signal);
  old.abort();
  await expect(late).rejects.toThrow();
  const answers = await Promise.all([ask('session-initiate'), ask('session-info')]);
  expect(answers.map((answer) => answer.getChild('jingle')?.attrs.action)).toEqual([
    'session-accept',
    undefined,
  ]);
  expect(heard).toHaveLength(2);
  papas.remove();
});
