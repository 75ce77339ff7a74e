import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { setScreenVolume } from '../cabins/screen/state';
import type { ScreenShareChoice } from '../calls/ui/screen/screen-mode';
import { xml } from '../chats/stanza';
import { ownNick } from '../messaging/rooms/own-presence';
import { omemoManager } from '../omemo/manager';
import { omemoPlan } from '../omemo/plan';
import { setDeviceTrust } from '../omemo/trust';
import { runSteps } from '../platform/steps';
import { sharedServer } from '../session/testing';
import {
  kickFromCabin,
  leave,
  measureAmplitude,
  musicRoomManager,
  startClient,
  useCabin,
  useScreens,
} from './testing/client';
import { LIMIT, makeGroup } from './testing/group';
import { watchWhatOpens } from './testing/what-is-open';

const FILM: ScreenShareChoice = {
  ...{ resolution: '1080p', frameRate: 30, contentHint: 'motion', audio: true },
};

const CINEMA = new URL('../../e2e/fixtures/cinema.webm', import.meta.url).href;

type Client = Awaited<ReturnType<typeof makeGroup>>['clients'][number];

const { whatIsOpen, forget } = watchWhatOpens();
let family: Awaited<ReturnType<typeof makeGroup>>;
let papa: Client;
let olya: Client;

beforeAll(async () => {
  startClient();
  family = await makeGroup(await sharedServer(), 2, 'cabin');
  [papa, olya] = family.clients as [Client, Client];
  forget();
}, 90_000);
beforeEach(() => {
  for (const { musicRoomManager: manager } of everybody()) manager.open(family.room);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await Promise.all(everybody().map(({ musicRoomManager: manager }) => manager.close()));
  expect(whatIsOpen()).toEqual([]);
});
afterAll(async () => {
  await leave();
  family.remove();
});

it('plays the sound of a screen as loud as the user likes, and ends with it', async () => {
  const players = new Set<HTMLMediaElement>();
  const { play } = HTMLMediaElement.prototype;
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(function (
    this: HTMLMediaElement,
  ) {
    players.add(this);
    return play.call(this);
  });
  // What is heard then is the screen.
  await musicRoomManager.leaveVoice();
  players.clear();
  await papa.musicRoomManager.screens?.share(FILM);
  await musicRoomManager.screens?.watch(await sharerSeenBy({ useCabin }));
  await vi.waitFor(() => expect(useScreens.getState().watched).toMatchObject(SHOWN), LIMIT);
  const isHeard = () => loudest(players);
  expect(await isHeard()).toBeGreaterThan(0.01);
  setScreenVolume(0);
  expect(await isHeard()).toBe(0);
  setScreenVolume(1);
  musicRoomManager.setDeafened(true);
  expect(await isHeard()).toBe(0);

  papa.musicRoomManager.screens?.stopSharing();
  await vi.waitFor(() => expect(useScreens.getState().watched).toBeNull(), LIMIT);
  expect([...players].filter(({ srcObject }) => srcObject)).toEqual([]);
});

it('divides the line among those who watch, and shows them another screen in its place', async () => {
  const { screens } = musicRoomManager;
  await screens?.share(FILM);
  for (const viewer of [papa, olya]) {
    await viewer.musicRoomManager.screens?.watch(await sharerSeenBy(viewer));
    await vi.waitFor(
      () => expect(viewer.useScreens.getState().watched).toMatchObject(SHOWN),
      LIMIT,
    );
  }
  expect(useScreens.getState().viewers).toHaveLength(2);
  await vi.waitFor(
    () => expect(sentAtMost()).toMatchObject([3_840_000, 3_840_000].map(inVp8)),
    LIMIT,
  );

  const before = papa.useScreens.getState().watched?.picture;
  await screens?.share({ ...FILM, resolution: '720p', audio: false });
  await vi.waitFor(
    () => expect(sentAtMost()).toMatchObject([1_632_000, 1_632_000].map(inVp8)),
    LIMIT,
  );
  expect(papa.useScreens.getState().watched?.picture).toBe(before);
  // Otherwise nobody would hear the music that plays beside it.
  await vi.waitFor(() => expect(papa.useScreens.getState().watched?.hasSound).toBe(false), LIMIT);

  // Another one is on its way when the user stops.
  const next = screens?.share(FILM);
  screens?.stopSharing();
  await next;
  expect(useScreens.getState().isSharing).toBe(false);
});

it('offers a screen to whoever comes later, and no longer than it is shown', async () => {
  const { link } = family;
  await musicRoomManager.screens?.share(FILM);
  await musicRoomManager.leaveVoice();
  await link.cut();
  await vi.waitFor(() => expect(sharersSeenBy({ useCabin })).toEqual([]), LIMIT);
  await link.restore();
  // The room tells everybody the same.
  const nick = await sharerSeenBy({ useCabin });
  await papa.musicRoomManager.screens?.watch(nick);
  await vi.waitFor(() => expect(papa.useScreens.getState().watched).toMatchObject(SHOWN), LIMIT);

  await musicRoomManager.close();
  await vi.waitFor(() => expect(sharersSeenBy(papa)).toEqual([]), LIMIT);
  await vi.waitFor(() => expect(papa.useScreens.getState().watched).toBeNull(), LIMIT);
});

it('says so when a film stays behind because its cabin was left', async () => {
  const film = await (await fetch(CINEMA)).blob();
  const sent = musicRoomManager.film?.openFile(new File([film], 'Лето.webm', { type: film.type }));
  const told = expect(sent).rejects.toMatchObject({ code: 'film_left_behind' });
  await musicRoomManager.close();
  await told;
});

it('shows nothing to whoever asks for a screen that is not shown', async () => {
  const nick = () => olya.contactOf(family.room)?.mucNick ?? '';
  const told = () => papa.toasts().map(({ textContent }) => textContent);
  // Whoever has just come in may still be known by another name.
  await vi.waitFor(async () => {
    await papa.musicRoomManager.screens?.watch(nick());
    await vi.waitFor(() => expect(told()).toContain('Показ экрана уже закончился'), 3000);
  }, LIMIT);
  expect(papa.useScreens.getState().watched).toBeNull();
});

it('shows nothing more to a refused device and to whoever is put out, though they hold on to it', async () => {
  const { room } = family;
  await musicRoomManager.screens?.share(FILM);
  const { jid } = papa.currentAccount();
  const devices = await omemoManager.listContactDevices(jid);
  const decide = async (level: 'untrusted' | 'verified') => {
    for (const { deviceId } of devices) setDeviceTrust(jid, deviceId, level);
    await runSteps(omemoPlan.trustChanged);
  };
  const ends = [
    () => decide('untrusted'),
    () => kickFromCabin(room, papa.contactOf(room)?.mucNick ?? ''),
  ];
  for (const end of ends) {
    await decide('verified');
    const spy = await watchForGood(papa);
    await vi.waitFor(() => expect(useScreens.getState().viewers).toHaveLength(1), LIMIT);
    await vi.waitFor(() => expect(spy.connectionState).toBe('connected'), LIMIT);
    await end();
    await vi.waitFor(() => expect(useScreens.getState().viewers).toEqual([]), LIMIT);
    await vi.waitFor(() => expect(spy.connectionState).not.toBe('connected'), LIMIT);
    spy.close();
  }
});

/** By a changed client, which keeps the connection whatever it hears. */
async function watchForGood({ Peer, signalsPlan }: Client): Promise<RTCPeerConnection> {
  const { room } = family;
  const sharer = ownNick(room);
  const sid = crypto.randomUUID();
  const peer = new Peer({
    ...{ to: `${room}/${sharer}`, sid, role: 'initiator', iceServers: [] },
    ...{ life: new AbortController().signal, log: () => {}, recovery: () => {} },
    media: { audio: null, video: null },
    directions: { audio: 'recvonly', video: 'recvonly' },
    about: [xml('screen', { xmlns: 'urn:orvanta:cabin-screen:0', room, sharer })],
    onRemoteStream: () => {},
  });
  signalsPlan.calls = [
    (iq) => {
      const jingle = iq.getChild('jingle');
      const isEnd = jingle?.attrs.action === 'session-terminate';
      if (jingle?.attrs.sid === sid && !isEnd) void peer.take(jingle);
      return true;
    },
  ];
  await peer.initiate();
  return peer.engine.pc;
}

const SHOWN = { hasSound: true, picture: expect.anything() };

const everybody = () => [{ musicRoomManager }, ...family.clients];

function sharersSeenBy({ useCabin: cabin }: Pick<Client, 'useCabin'>): string[] {
  const said = cabin.getState().people.get(family.room) ?? [];
  return [...said].flatMap(([nick, { screen }]) => (screen ? nick : []));
}

async function sharerSeenBy(client: Pick<Client, 'useCabin'>): Promise<string> {
  await vi.waitFor(() => expect(sharersSeenBy(client)).toHaveLength(1), LIMIT);
  return sharersSeenBy(client)[0] ?? '';
}

const inVp8 = (maxBitrate: number) => ({ maxBitrate, codec: { mimeType: 'video/VP8' } });

/** Of the pictures, to each who is connected. */
function sentAtMost(): RTCRtpEncodingParameters[] {
  const connections = whatIsOpen().filter((one) => one instanceof RTCPeerConnection);
  return connections.flatMap((connection) =>
    connection.getSenders().flatMap((sender) => {
      const isPicture =
        sender.track?.kind === 'video' && connection.connectionState === 'connected';
      return isPicture ? sender.getParameters().encodings : [];
    }),
  );
}

/** Of all that plays, as loud as it plays. */
async function loudest(players: ReadonlySet<HTMLMediaElement>): Promise<number> {
  const playing = [...players].filter(({ muted, srcObject }) => srcObject && !muted);
  const measures = playing.map(({ volume, srcObject }) => ({
    volume,
    ...measureAmplitude(srcObject as MediaStream),
  }));
  let most = 0;
  for (let look = 0; look < 30; look++) {
    await new Promise((resolve) => setTimeout(resolve, 40));
    most = Math.max(most, ...measures.map(({ volume, read }) => volume * read()));
  }
  for (const { stop } of measures) stop();
  return most;
}
