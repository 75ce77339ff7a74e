import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { useCabin } from '../calls/group/cabin-state';
import { currentAccount } from '../chats/account';
import { liveRoom } from '../chats/live-rooms';
import { sharedServer } from '../session/testing';
import {
  callController,
  leave,
  musicRoomManager,
  roomCallManager,
  startClient,
} from './testing/client';
import { LIMIT, makeGroup } from './testing/group';
import { watchWhatOpens } from './testing/what-is-open';

type Family = Awaited<ReturnType<typeof makeGroup>>;
type Client = Family['clients'][number];

const { tracks, whatIsOpen, forget } = watchWhatOpens();
const connections = new Map<Client, RTCPeerConnection[]>();

let family: Family;
let papa: Client;
let olya: Client;

beforeAll(async () => {
  startClient();
  family = await makeGroup(await sharedServer(), 2, 'cabin');
  [papa, olya] = family.clients as [Client, Client];
  forget();
  const pages = [...document.querySelectorAll('iframe')].map(({ contentWindow }) => contentWindow);
  for (const [index, client] of family.clients.entries()) {
    watchConnections(client, pages[index] as Window & typeof globalThis);
  }
}, 90_000);
afterEach(async () => {
  const managers = [musicRoomManager, papa.musicRoomManager, olya.musicRoomManager];
  await Promise.all(managers.map((manager) => manager.close()));
  papa.useSettings.setState({ cabinHideVideo: false });
  expect(whatIsOpen()).toEqual([]);
});
afterAll(async () => {
  await leave();
  family.remove();
});

it('shows the camera to those who are there, who come later, and who want pictures', async () => {
  await talk(papa);
  await roomCallManager.setCamera(true);
  await vi.waitFor(() => expect(cameraAt(papa)).toBe(true), LIMIT);
  await sees(papa);
  papa.useSettings.setState({ cabinHideVideo: true });
  await seesNothing(papa);
  await talk(olya);
  await sees(olya);
  await seesNothing(papa);
  papa.useSettings.setState({ cabinHideVideo: false });
  await sees(papa);

  const { link, room } = family;
  await link.cut();
  await vi.waitFor(() => expect(liveRoom(room).isJoined).toBe(false), LIMIT);
  await sees(papa);
  await link.restore();
  await vi.waitFor(() => expect(liveRoom(room).callers.size).toBe(3), LIMIT);
  await sees(olya);

  await roomCallManager.setCamera(false);
  await seesNothing(papa);
  expect(cameraAt(papa)).toBe(false);
});

it('shows nobody in the cabin what belongs to a private call', async () => {
  await talk(olya);
  await roomCallManager.setCamera(true);
  await sees(olya);
  await papa.callController.startOutgoing(currentAccount().jid, ['audio']);
  await vi.waitFor(() => expect(callController.current?.state).toBe('ringing'), LIMIT);
  await callController.acceptIncoming();
  await vi.waitFor(() => expect(callController.current?.state).toBe('active'), LIMIT);
  await callController.video?.setCamera(true);
  await seesNothing(olya);
  await callController.hangup();
  await sees(olya);
});

it('sends nothing from the start to somebody who wants no pictures', async () => {
  papa.useSettings.setState({ cabinHideVideo: true });
  musicRoomManager.open(family.room);
  await vi.waitFor(() => expect(roomCallManager.activeRoom).toBe(family.room), LIMIT);
  await roomCallManager.setCamera(true);
  await Promise.all([talk(papa), talk(olya)]);
  await sees(olya);
  await seesNothing(papa);
});

it('is off everywhere once the camera has ended by itself', async () => {
  await talk(papa);
  await roomCallManager.setCamera(true);
  await vi.waitFor(() => expect(cameraAt(papa)).toBe(true), LIMIT);
  const camera = tracks().at(-1);
  camera?.stop();
  camera?.dispatchEvent(new Event('ended'));
  await vi.waitFor(() => expect(cameraAt(papa)).toBe(false), LIMIT);
  expect(roomCallManager.isCameraOn()).toBe(false);
});

it('films nobody who has left while the browser asked', async () => {
  await talk(papa);
  const { mediaDevices } = navigator;
  const capture = mediaDevices.getUserMedia.bind(mediaDevices);
  let isAsked = false;
  let allow = () => {};
  const isAllowed = new Promise<void>((resolve) => {
    allow = resolve;
  });
  vi.spyOn(mediaDevices, 'getUserMedia').mockImplementationOnce(async (wanted) => {
    isAsked = true;
    await isAllowed;
    return capture(wanted);
  });
  const before = tracks().filter(({ kind }) => kind === 'video').length;
  const opened = roomCallManager.setCamera(true);
  await vi.waitUntil(() => isAsked, LIMIT);
  await musicRoomManager.close();
  await talk(papa);
  allow();
  await opened;
  const cameras = tracks().filter(({ kind }) => kind === 'video');
  expect(cameras.length).toBeGreaterThan(before);
  expect(cameras.filter(({ readyState }) => readyState === 'live')).toEqual([]);
  expect(roomCallManager.isCameraOn()).toBe(false);
  expect(useCabin.getState().self.cam).toBe(false);
});

async function talk(other: Client): Promise<void> {
  other.musicRoomManager.open(family.room);
  musicRoomManager.open(family.room);
  await vi.waitFor(() => expect(isHeardBy(other)).toBe(true), LIMIT);
}

/** Whether the others hear that this device shows a picture. */
function cameraAt({ useCabin: cabin }: Client): boolean | undefined {
  return cabin.getState().people.get(family.room)?.get(ownNick())?.cam;
}

function ownNick(): string {
  return roomCallManager.snapshot()?.myNick ?? '';
}

function isHeardBy({ roomCallManager: manager }: Client): boolean {
  const peers = manager.snapshot()?.peers ?? [];
  return peers.some(({ nick, state }) => nick === ownNick() && state === 'active');
}

function sees(client: Client): Promise<void> {
  return vi.waitFor(async () => expect(await framesAt(client)).toBeGreaterThan(2), LIMIT);
}

/** Nor does anything travel there that its screen only hides. */
function seesNothing(client: Client): Promise<void> {
  return vi.waitFor(async () => expect(await framesAt(client)).toBe(0), LIMIT);
}

/** How many pictures come to a device within a second, from whomever. */
async function framesAt(client: Client): Promise<number> {
  const before = await receivedBy(client);
  await sleep(1_000);
  return (await receivedBy(client)) - before;
}

async function receivedBy(client: Client): Promise<number> {
  const open = (connections.get(client) ?? []).filter((one) => one.signalingState !== 'closed');
  const reports = await Promise.all(open.map((one) => one.getStats()));
  const entries = reports.flatMap((report) => [
    ...(report as ReadonlyMap<string, { framesReceived?: number }>).values(),
  ]);
  return entries.reduce((sum, { framesReceived = 0 }) => sum + framesReceived, 0);
}

/** Every connection that a client opens from now on. */
function watchConnections(client: Client, page: Window & typeof globalThis): void {
  const opened: RTCPeerConnection[] = [];
  connections.set(client, opened);
  page.RTCPeerConnection = class extends page.RTCPeerConnection {
    constructor(options?: RTCConfiguration) {
      super(options);
      opened.push(this);
    }
  };
}

function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
