import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { liveRoom } from '../chats/live-rooms';
import type { XmlElement } from '../chats/stanza';
import { householdAccounts, sharedServer } from '../session/testing';
import {
  approveMembers,
  createMucRoom,
  inviteToRoom,
  leave,
  logIn,
  measureAmplitude,
  Peer,
  signalsPlan,
  startClient,
} from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };

beforeEach(startClient);
afterEach(leave);

it('connects one microphone with two people through a room, and each hears the other', async () => {
  const { mama, papa, stranger: olya } = await householdAccounts();
  await (await sharedServer()).addContacts(olya.user, [{ jid: mama.jid, name: 'Мама' }]);
  const frames = [await openClientFrame(), await openClientFrame()];
  await Promise.all([
    logIn(mama),
    ...frames.map(({ client }, index) => client.logIn(index ? olya : papa)),
  ]);
  const room = await createMucRoom(`Семья ${mama.user}`);
  for (const { jid } of [papa, olya]) await inviteToRoom(room, jid);
  const life = new AbortController();
  const microphone = await navigator.mediaDevices.getUserMedia({ audio: true });
  const [audio = null] = microphone.getAudioTracks();
  const heard: MediaStream[] = [];
  const common = {
    life: life.signal,
    iceServers: [],
    media: { audio },
    log: () => {},
    recovery: () => {},
    onRemoteStream: (stream: MediaStream) => void heard.push(stream),
  };

  for (const { client } of frames) {
    await vi.waitFor(() => expect(client.isMucSendReady(room)).toBe(true), LIMIT);
    client.approveMembers(room);
    let peer: Peer | undefined;
    client.signalsPlan.calls = [
      (iq) => {
        const jingle = jingleOf(iq);
        const { from = '' } = iq.attrs;
        const { sid = '', action } = jingle.attrs;
        if (action === 'session-initiate') {
          peer = new client.Peer({ ...common, to: from, sid, role: 'responder' });
          void peer.answer(jingle);
        } else void peer?.take(jingle);
        return true;
      },
    ];
  }
  await vi.waitFor(() => expect(liveRoom(room).occupants.size).toBe(3), LIMIT);
  approveMembers(room);
  const peers = frames.map(({ client }, index) => {
    const to = `${room}/${client.contactOf(room)?.mucNick}`;
    return new Peer({ ...common, to, sid: `s${index}`, role: 'initiator' });
  });
  signalsPlan.calls = [
    (iq) => {
      const jingle = jingleOf(iq);
      void peers[Number(jingle.attrs.sid?.slice(1))]?.take(jingle);
      return true;
    },
  ];
  await Promise.all(peers.map((peer) => peer.initiate()));
  await vi.waitFor(() => expect(heard).toHaveLength(4), LIMIT);
  await Promise.all(heard.map(isLoud));

  life.abort();
  expect(peers.map(({ engine }) => engine.isClosed)).toEqual([true, true]);
  // Whoever has opened it also ends it.
  expect(audio?.readyState).toBe('live');
  audio?.stop();
  for (const frame of frames) frame.remove();
});

function jingleOf(iq: XmlElement): XmlElement {
  const jingle = iq.getChild('jingle');
  if (!jingle) throw new Error('no jingle');
  return jingle;
}

async function isLoud(stream: MediaStream): Promise<void> {
  // Browsers decode only what somebody listens to.
  void Object.assign(new Audio(), { srcObject: stream }).play();
  const { read, stop } = measureAmplitude(stream);
  await vi.waitFor(() => expect(read()).toBeGreaterThan(0.01), LIMIT).finally(stop);
}
