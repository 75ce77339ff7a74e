import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getBridge } from '../bridge/bridge';
import type { CallSession } from '../calls/types';
import { ringForCalls } from '../calls/ui/ring';
import { NS, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { soundAlone } from '../media/own/one-sound';
import { callReportLines } from '../media/peer/report';
import { logoutXmpp } from '../session/logout';
import { getXmpp } from '../session/runtime';
import { householdAccounts, startServer, type TestAccount } from '../session/testing';
import { useVoice } from '../ui/composer/voice/recorder';
import { writeBeforeQuit } from './before-quit';
import { callController, leave, logIn, messagesWith, startClient } from './testing/client';
import { openClientFrame } from './testing/frame';
import { watchWhatOpens } from './testing/what-is-open';

type Client = Pick<typeof import('./testing/client'), 'callController' | 'messagesWith'>;

const LIMIT = { timeout: 20_000 };
/** This page, seen like the others. */
const here: Client = { callController, messagesWith };

const { tracks, whatIsOpen, forget } = watchWhatOpens();

beforeEach(() => {
  startClient();
  forget();
});

afterEach(async () => {
  await leave();
  vi.restoreAllMocks();
  expect(whatIsOpen()).toEqual([]);
});

it('lets two people talk, also when both call at once, and ends for both', async () => {
  const { mama, papa, other } = await twoPeople();
  const states = recordStates(here);
  await callController.startOutgoing(papa.jid, ['audio']);
  await reach(other, 'ringing');
  await other.callController.acceptIncoming();
  await Promise.all([reach(here, 'active'), reach(other, 'active')]);
  const own = await callController.dtlsFingerprints();
  const theirs = await other.callController.dtlsFingerprints();
  expect(own).toEqual({ local: theirs?.remote, remote: theirs?.local });
  await other.callController.hangup();
  await reach(here, undefined);
  expect(states()).toEqual(['proposing', 'ringing', 'connecting', 'active', 'ended']);

  await Promise.all([
    callController.startOutgoing(papa.jid, ['audio']),
    other.callController.startOutgoing(mama.jid, ['audio']),
  ]);
  await Promise.all([reach(here, 'active'), reach(other, 'active')]);
  await callController.hangup();
  await reach(other, undefined);
  expect([...messagesWith(papa), ...other.messagesWith(mama)]).toEqual([]);
});

it('shows cameras and screens of both sides, one after the other and at once', async () => {
  const { papa, other } = await twoPeople();
  await callController.startOutgoing(papa.jid, ['audio']);
  await reach(other, 'ringing');
  await other.callController.acceptIncoming();
  await Promise.all([reach(here, 'active'), reach(other, 'active')]);
  const shows = async (from: Client, to: Client, isShown: boolean) => {
    const received = async () => (await to.callController.peekStats())?.videoFramesRecv ?? 0;
    const before = await received();
    await vi.waitFor(async () => {
      expect(to.callController.current?.remoteVideo ?? false).toBe(isShown);
      expect(from.callController.current?.isCameraOn ?? false).toBe(isShown);
      if (isShown) expect(await received()).toBeGreaterThan(before + 5);
    }, LIMIT);
  };

  await callController.video?.setCamera(true);
  await shows(here, other, true);
  await callController.video?.setCamera(false);
  await shows(here, other, false);
  const sides = [here, other].map((side) => side.callController);
  await Promise.all(sides.map(({ video }) => video?.setCamera(true)));
  await Promise.all([shows(here, other, true), shows(other, here, true)]);
  await Promise.all(sides.map(({ video }) => video?.startScreenShare({})));
  expect(sides.map(({ current }) => current?.isScreenOn)).toEqual([true, true]);
  await Promise.all([shows(here, other, true), shows(other, here, true)]);
  await callController.hangup();
});

it('sees a camera go off and on though the line that would tell of it is down', async () => {
  const server = await startServer();
  const { mama, papa } = await householdAccounts(server);
  const link = await server.openLink();
  const { client: other } = await openClientFrame();
  await Promise.all([logIn({ ...mama, wsUrl: link.wsUrl }), other.logIn(papa)]);
  await callController.startOutgoing(papa.jid, ['audio']);
  await reach(other, 'ringing');
  await other.callController.acceptIncoming();
  await Promise.all([reach(here, 'active'), reach(other, 'active')]);
  await callController.video?.setCamera(true);
  const isSeen = () => other.callController.current?.remoteVideo;
  await vi.waitFor(() => expect(isSeen()).toBe(true), LIMIT);
  await link.cut();
  for (const isOn of [false, true]) {
    await callController.video?.setCamera(isOn).catch(() => {});
    await vi.waitFor(() => expect(isSeen()).toBe(isOn), LIMIT);
  }
  await link.restore();
  await callController.hangup();
});

it('shows a screen with its sound, whatever happens to microphone and camera meanwhile', async () => {
  const { papa, other } = await twoPeople();
  const loudspeaker = Object.assign(new Audio(), { autoplay: true });
  other.callController.on((event) => {
    if (event.type === 'remote-stream') loudspeaker.srcObject = event.stream;
  });
  await callController.startOutgoing(papa.jid, ['audio']);
  await reach(other, 'ringing');
  await other.callController.acceptIncoming();
  await Promise.all([reach(here, 'active'), reach(other, 'active')]);
  callController.setMicOn(false);
  const { video } = callController;
  await video?.setCamera(true);
  expect(await video?.startScreenShare({ audio: true })).toBe(true);
  expect(video?.track?.getSettings().displaySurface).toBe('monitor');
  expect(await loudestHeard(other)).toBeGreaterThan(0.1);
  const [microphone] = tracks();
  endFromOutside(microphone);
  await vi.waitFor(() => expect(tracks().at(-1)).toMatchObject({ kind: 'audio', enabled: false }));
  expect(await loudestHeard(other)).toBeGreaterThan(0.1);

  endFromOutside(video?.track);
  await vi.waitFor(() => expect(callController.current?.isScreenOn).toBe(false));
  expect(await loudestHeard(other)).toBeLessThan(0.01);
  expect(video?.track).toMatchObject({
    readyState: 'live',
    label: expect.stringContaining('fake'),
  });
  const stops = callReportLines().filter(({ text }) =>
    text.startsWith('показ экрана остановлен –'),
  );
  expect(stops).toHaveLength(1);
  await video?.startScreenShare({ audio: true });
  await callController.hangup();
});

it('hears neither itself in a voice message nor a voice message in itself', async () => {
  const { mama, papa, other } = await twoPeople();
  await useVoice.getState().start(papa.jid, true);
  const played = new Audio();
  const pause = vi.spyOn(played, 'pause');
  await other.callController.startOutgoing(mama.jid, ['audio']);
  await reach(here, 'ringing');
  soundAlone(played);
  expect(useVoice.getState().take).toMatchObject({ isBroken: false });
  await callController.acceptIncoming();
  await reach(here, 'active');
  expect(pause).toHaveBeenCalledOnce();
  expect(useVoice.getState().take).toMatchObject({ isBroken: true, isLocked: true });
  useVoice.getState().drop();
  await callController.hangup();
});

it('rings over there also when somebody calls before his keys are ready', async () => {
  const { mama, papa, other } = await twoPeople();
  await leave();
  const login = logIn(mama);
  await vi.waitFor(() => expect(useSession.getState().conn).toBe('online'), LIMIT);
  void callController.startOutgoing(papa.jid, ['audio']);
  await reach(other, 'ringing');
  await login;
  await callController.hangup();
});

it('rings where the app is opened again, and tells whoever opens it later', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await openClientFrame();
  await Promise.all([logIn(mama), phone.client.logIn(papa)]);
  // The server waits for the old connection, and keeps for it what it can't deliver.
  await phone.restart();
  await callController.startOutgoing(papa.jid, ['audio']);
  await phone.client.logIn(papa);
  await Promise.all([reach(phone.client, 'ringing'), reach(here, 'ringing')]);
  await callController.hangup();
  await reach(phone.client, undefined);
  // It ends while it rings. Archives date with whole seconds.
  await new Promise((resolve) => setTimeout(resolve, 2_500));
  await callController.startOutgoing(papa.jid, ['audio']);
  await reach(phone.client, 'ringing');
  await phone.restart();
  await phone.client.logIn(papa);
  await reach(phone.client, 'ringing');
  await callController.hangup();
  await reach(phone.client, undefined);
  await phone.restart();
  await callController.startOutgoing(papa.jid, ['audio']);
  await callController.hangup();
  await phone.client.logIn(papa);
  await vi.waitFor(() => {
    expect(phone.client.messagesWith(mama)).toMatchObject([{ callEvent: 'missed' }]);
  }, LIMIT);
  phone.remove();
});

it('lets somebody call back whose program has ended in the middle of a talk', async () => {
  const { mama, papa } = await householdAccounts(await startServer());
  const phone = await openClientFrame();
  await Promise.all([logIn(mama), phone.client.logIn(papa)]);
  await callController.startOutgoing(papa.jid, ['audio']);
  await reach(phone.client, 'ringing');
  await phone.client.callController.acceptIncoming();
  await reach(here, 'active');
  await phone.restart();
  await phone.client.logIn(papa);
  await phone.client.callController.startOutgoing(mama.jid, ['audio']);
  await reach(here, 'ringing');
  await callController.acceptIncoming();
  await Promise.all([reach(phone.client, 'active'), reach(here, 'active')]);
  await callController.hangup();
  await reach(phone.client, undefined);
  phone.remove();
});

it('answers as soon as a line is back that has broken while it rang', async () => {
  const server = await startServer();
  const { mama, papa } = await householdAccounts(server);
  const link = await server.openLink();
  const { client: other } = await openClientFrame();
  await Promise.all([logIn({ ...mama, wsUrl: link.wsUrl }), other.logIn(papa)]);
  await other.callController.startOutgoing(mama.jid, ['audio']);
  await reach(here, 'ringing');
  await link.cut();
  await vi.waitFor(() => expect(useSession.getState().conn).not.toBe('online'));
  const answered = callController.acceptIncoming();
  await link.restore();
  await answered;
  await Promise.all([reach(here, 'active'), reach(other, 'active')]);
  await callController.hangup();
});

it('tells whoever was talking that somebody else has called', async () => {
  const server = await startServer();
  const { mama, papa, stranger: baba } = await householdAccounts(server);
  await server.addContacts(mama.user, [{ jid: baba.jid }]);
  await server.addContacts(baba.user, [{ jid: mama.jid }]);
  const frames = await Promise.all([openClientFrame(), openClientFrame()]);
  const [other, third] = frames.map(({ client }) => client);
  if (!other || !third) return;
  await Promise.all([logIn(mama), other.logIn(papa), third.logIn(baba)]);
  await callController.startOutgoing(papa.jid, ['audio']);
  await reach(other, 'ringing');
  await other.callController.acceptIncoming();
  await reach(here, 'active');
  const notify = vi.spyOn(getBridge(), 'notifyShow');
  await third.callController.startOutgoing(mama.jid, ['audio']);
  await reach(third, 'failed');
  await vi.waitFor(() => expect(messagesWith(baba)).toMatchObject([{ callEvent: 'missed' }]));
  const notice = expect.objectContaining({ peerJid: baba.jid, body: '📞 Пропущенный звонок' });
  await vi.waitFor(() => expect(notify).toHaveBeenCalledWith(notice));
  expect(callController.current?.state).toBe('active');
  await callController.hangup();
});

it('leaves a notice of a call that nobody has taken', async () => {
  const { mama, other } = await twoPeople();
  const stop = ringForCalls();
  let shown: string | null = null;
  const bridge = getBridge();
  vi.spyOn(bridge, 'notifyShow').mockImplementation(async ({ body }) => {
    shown = body;
    return { ok: true };
  });
  vi.spyOn(bridge, 'notifyClose').mockImplementation(async () => {
    shown = null;
    return { ok: true };
  });
  await other.callController.startOutgoing(mama.jid, ['audio']);
  await reach(here, 'ringing');
  await other.callController.hangup();
  await reach(here, undefined);
  stop();
  expect(shown).toBe('📞 Пропущенный звонок');
});

it('talks with nobody whose certificate is not the one he has announced', async () => {
  const { papa, other } = await twoPeople();
  const { prototype } = Reflect.get(window[window.length - 1] ?? {}, 'RTCCertificate');
  const another = [{ algorithm: 'sha-256', value: '00:01' }];
  vi.spyOn(prototype, 'getFingerprints').mockReturnValue(another);
  await callController.startOutgoing(papa.jid, ['audio']);
  await reach(other, 'ringing');
  await other.callController.acceptIncoming();
  await reach(here, 'failed');
  expect(callController.current?.error).toContain('кто-то третий');
  await reach(other, 'failed');
});

it('says what is wrong with a microphone', async () => {
  const { papa, other } = await twoPeople();
  await callController.startOutgoing(papa.jid, ['audio']);
  await reach(other, 'ringing');
  await other.callController.acceptIncoming();
  await reach(here, 'active');
  const refusal = new DOMException('', 'NotFoundError');
  const note = () => callController.current?.note;
  for (const find of [
    () => navigator.mediaDevices.dispatchEvent(new Event('devicechange')),
    () => callController.setMicOn(true),
  ]) {
    const capture = vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(refusal);
    endFromOutside(tracks().at(-1));
    await vi.waitFor(() => expect(note()).toContain('вас не слышно'), LIMIT);
    capture.mockRestore();
    find();
    await vi.waitFor(() => expect(note()).toBeUndefined(), LIMIT);
  }
  await callController.hangup();
  await reach(other, undefined);

  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(refusal);
  await callController.startOutgoing(papa.jid, ['audio']);
  expect(callController.current?.error).toContain('Микрофон не найден');
  await reach(other, undefined);
});

it('leaves nothing open wherever in its beginning the call is hung up', async () => {
  const { papa, other } = await twoPeople();
  for (const delayMs of [0, 5, 20, 60, 150, 300, 600, 1000]) {
    void callController.startOutgoing(papa.jid, ['audio']);
    const answering = other.callController.on(({ type }) => {
      if (type === 'state') void other.callController.acceptIncoming();
    });
    await new Promise((resolve) => setTimeout(resolve, delayMs));
    await callController.hangup();
    await reach(other, undefined);
    answering();
    await vi.waitFor(() => expect(whatIsOpen()).toEqual([]));
  }
});

it.each([
  ['logs out', logoutXmpp],
  ['quits', writeBeforeQuit],
])('tells the other side at once when somebody %s', async (_how, end) => {
  const { papa, other } = await twoPeople();
  await callController.startOutgoing(papa.jid, ['audio']);
  await reach(other, 'ringing');
  await other.callController.acceptIncoming();
  await Promise.all([reach(here, 'active'), reach(other, 'active')]);
  await end();
  // Long before the line itself would be given up.
  await vi.waitFor(() => expect(other.callController.current).toBeNull(), 3_000);
});

it('obeys no call signal that came in the clear', async () => {
  const { mama, papa, other } = await twoPeople();
  const tell = async (signal: string, id: string) => {
    const element = xml(signal, { xmlns: NS.JINGLE_MESSAGE, id });
    await getXmpp()?.send(xml('message', { to: papa.jid, type: 'chat', id: signal }, element));
  };
  await tell('propose', 'plain');
  await callController.startOutgoing(papa.jid, ['audio']);
  await reach(other, 'ringing');
  const { id = '' } = callController.current ?? {};
  expect(other.callController.current?.id).toBe(id);
  await tell('retract', id);
  await other.callController.acceptIncoming();
  await reach(here, 'active');
  expect(other.messagesWith(mama)).toEqual([]);
});

async function twoPeople(): Promise<{ other: Client; mama: TestAccount; papa: TestAccount }> {
  const { mama, papa } = await householdAccounts(await startServer());
  const { client } = await openClientFrame();
  await Promise.all([logIn(mama), client.logIn(papa)]);
  return { other: client, mama, papa };
}

/** Waits for a state, or with undefined for the end of the call. */
async function reach(client: Client, state: CallSession['state'] | undefined): Promise<void> {
  await vi.waitFor(() => expect(client.callController.current?.state).toBe(state), LIMIT);
}

function recordStates(client: Client): () => CallSession['state'][] {
  const states: CallSession['state'][] = [];
  client.callController.on((event) => {
    if (event.type === 'state' && event.session.state !== states.at(-1)) {
      states.push(event.session.state);
    }
  });
  return () => states;
}

/** As when a device is pulled out, or the system's own button pressed. */
function endFromOutside(track: MediaStreamTrack | null | undefined): void {
  track?.stop();
  track?.dispatchEvent(new Event('ended'));
}

/** Over some time, because Chromium's devices only beep now and then. */
async function loudestHeard({ callController }: Client): Promise<number> {
  let loudest = 0;
  for (let look = 0; look < 20; look++) {
    await new Promise((resolve) => setTimeout(resolve, 100));
    const stats = await callController.peekStats();
    // What was on its way at the beginning doesn't count.
    if (look > 6) loudest = Math.max(loudest, stats?.remoteAudioLevel ?? 0);
  }
  return loudest;
}
