import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { useCabin } from '../calls/group/cabin-state';
import { useRoomCall } from '../calls/group/manager';
import { currentAccount } from '../chats/account';
import { findContact } from '../chats/contact-list';
import { liveRoom } from '../chats/live-rooms';
import { useSession } from '../chats/store';
import { openDevices, type Recording, startRecording } from '../media/own/recording';
import { saveRoomRecipients } from '../omemo/room-recipients';
import { useSettings } from '../platform/settings';
import { householdAccounts, sharedServer } from '../session/testing';
import {
  approveMembers,
  callController,
  createMusicRoom,
  leave,
  logIn,
  musicRoomManager,
  startClient,
  useOpenCabin,
} from './testing/client';
import { LIMIT, makeGroup } from './testing/group';
import { watchWhatOpens } from './testing/what-is-open';

const { whatIsOpen, forget } = watchWhatOpens();
const DEFAULTS = { cabinListenOnly: false, cabinMicMuted: false, cabinPtt: false };

let family: Awaited<ReturnType<typeof makeGroup>>;

beforeAll(async () => {
  startClient();
  family = await makeGroup(await sharedServer(), 2, 'cabin');
  forget();
}, 90_000);
afterEach(async () => {
  const managers = [musicRoomManager, ...family.clients.map((client) => client.musicRoomManager)];
  await Promise.all(managers.map((manager) => manager.close()));
  useSettings.getState().patch(DEFAULTS);
  expect(whatIsOpen()).toEqual([]);
});
afterAll(async () => {
  await leave();
  family.remove();
});

it('waits until the user knows all members, and lets somebody who only listened speak', async () => {
  const { room, clients } = family;
  clients[0]?.musicRoomManager.open(room);
  saveRoomRecipients(currentAccount().jid, room, []);
  useSettings.getState().patch({ cabinListenOnly: true });
  musicRoomManager.open(room);
  expect(useOpenCabin.getState().cabin).toMatchObject({
    voice: 'off',
    notice: 'Проверьте участников каюты – затем подключим защищённый разговор',
  });

  approveMembers(room);
  await isOn();
  expect(useOpenCabin.getState().cabin?.notice).toBeNull();
  await staysSilent();
  musicRoomManager.setMicOn(true);
  await isHeard(true);
});

it('lets somebody listen whose microphone does not open, and speak when it does', async () => {
  const refusal = new DOMException('', 'NotAllowedError');
  const capture = vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValueOnce(refusal);
  await talk();
  expect(capture).toHaveBeenCalled();
  const notice = () => useOpenCabin.getState().cabin?.notice;
  expect(notice()).toBe('Без микрофона: вы слушаете. Разрешить – в настройках');
  musicRoomManager.setMicOn(true);
  await isHeard(true);
  expect(notice()).toBeNull();
  musicRoomManager.setDeafened(true);
  await isHeard(false);
  musicRoomManager.setMicOn(true);
  expect(useOpenCabin.getState().cabin?.isDeafened).toBe(false);
  await isHeard(true);
});

it('never leaves the key pressed that the user talks with', async () => {
  await talk();
  await isHeard(true);
  musicRoomManager.setPtt(true);
  await isHeard(false);
  musicRoomManager.pttDown();
  await isHeard(true);
  window.dispatchEvent(new Event('blur'));
  await isHeard(false);
  await staysSilent();
});

it.each([
  ['open', true],
  ['muted', false],
])('gives the microphone back %s, as it was before a private call', async (_, isOn) => {
  const [papa] = family.clients;
  musicRoomManager.setMicOn(isOn);
  await talk();
  await isHeard(isOn);
  await papa?.callController.startOutgoing(currentAccount().jid, ['audio']);
  await vi.waitFor(() => expect(callController.current?.state).toBe('ringing'), LIMIT);
  await callController.acceptIncoming();
  await vi.waitFor(() => expect(callController.current?.state).toBe('active'), LIMIT);
  await isHeard(false);
  expect(useOpenCabin.getState().cabin?.notice).toMatch('личный звонок');
  await callController.hangup();
  await isHeard(isOn);
  if (!isOn) await staysSilent();
});

it('lets nobody in the cabin hear a voice message, however it ends', async () => {
  await talk();
  await isHeard(true);
  const ends: ((recording: Recording, stream: MediaStream, owner: AbortController) => unknown)[] = [
    (recording) => recording.finish(),
    (recording) => recording.pause(),
    (_, stream) => stream.getAudioTracks()[0]?.stop(),
    (_, __, owner) => owner.abort(),
  ];
  for (const end of ends) {
    const owner = new AbortController();
    const { signal } = owner;
    const stream = await openDevices({ audio: true }, signal);
    const recording = startRecording(stream, { signal, types: [], onBreak: () => {} });
    await isHeard(false);
    musicRoomManager.setMicOn(true);
    await sleep(300);
    expect(heardByPapa()).toBe(false);
    await end(recording, stream, owner);
    await isHeard(true);
    owner.abort();
  }
});

it('has the same name in the room after a broken line, and the talk goes on', async () => {
  const { room, link } = family;
  await talk();
  await isHeard(true);
  const nick = ownNick();
  await link.cut();
  await vi.waitFor(() => expect(liveRoom(room).isJoined).toBe(false), LIMIT);
  await link.restore();
  await vi.waitFor(() => expect(liveRoom(room).callers.size).toBe(2), LIMIT);
  expect(ownNick()).toBe(nick);
  await isHeard(true);
});

it.each([30, 200])(
  'gets into the talk though the line breaks %i ms after the press',
  async (ms) => {
    const { room, link, clients } = family;
    clients[0]?.musicRoomManager.open(room);
    musicRoomManager.open(room);
    await sleep(ms);
    const isOnline = () => useSession.getState().conn === 'online';
    await link.cut();
    await vi.waitFor(() => expect(isOnline()).toBe(false), LIMIT);
    await link.restore();
    // They may hear each other also without it.
    await vi.waitFor(() => expect(isOnline()).toBe(true), LIMIT);
    await isHeard(true);
  },
);

it('leaves nothing open, whenever the user leaves or goes to another cabin', async () => {
  const { room } = family;
  const other = await createMusicRoom('Вторая');
  for (const ms of [0, 20, 100, 500]) {
    musicRoomManager.open(other);
    await sleep(ms);
    musicRoomManager.open(room);
    await sleep(ms);
    void musicRoomManager.leaveVoice();
    void musicRoomManager.joinVoice();
    await sleep(ms);
    await musicRoomManager.close();
    await vi.waitFor(() => expect(whatIsOpen()).toEqual([]), LIMIT);
    const callers = () => [room, other].flatMap((one) => [...liveRoom(one).callers.keys()]);
    await vi.waitFor(() => expect(callers()).toEqual([]), LIMIT);
  }
  await talk();
  await isHeard(true);
});

it('keeps nothing for the next account', async () => {
  const { mama: next } = await householdAccounts(await sharedServer());
  await talk();
  musicRoomManager.setDeafened(true);
  await logIn(next);
  expect(useOpenCabin.getState().cabin).toBeNull();
  expect(useCabin.getState().self).toEqual({ mic: null, deaf: false, cam: false, tunora: false });
  expect(useRoomCall.getState()).toEqual({ joiningRoom: null, call: null });
  expect(whatIsOpen()).toEqual([]);
});

/** Here and at papa's. */
async function talk(): Promise<void> {
  const { room, clients } = family;
  clients[0]?.musicRoomManager.open(room);
  musicRoomManager.open(room);
  await isOn();
}

function isOn(): Promise<void> {
  return vi.waitFor(() => expect(useOpenCabin.getState().cabin?.voice).toBe('on'), LIMIT);
}

/** Papa hears this device, or doesn't any more. */
function isHeard(isLoud: boolean): Promise<void> {
  return vi.waitFor(() => expect(heardByPapa()).toBe(isLoud), LIMIT);
}

async function staysSilent(): Promise<void> {
  for (let moment = 0; moment < 20; moment++) {
    expect(heardByPapa()).toBe(false);
    await sleep(100);
  }
}

function heardByPapa(): boolean {
  return family.clients[0]?.useSpeakers.getState().nicks.has(ownNick()) ?? false;
}

function ownNick(): string {
  return findContact(useSession.getState().contacts, family.room)?.mucNick ?? '';
}

function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
