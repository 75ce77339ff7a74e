import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { getBridge } from '../bridge/bridge';
import { callController } from '../calls/controller';
import type { CallSession } from '../calls/types';
import { useSession } from '../chats/store';
import type { LinkPhase } from '../link/state';
import { measureAmplitude } from '../media/peer/level';
import { omemoManager } from '../omemo/manager';
import { omemoPlan } from '../omemo/plan';
import { setDeviceTrust } from '../omemo/trust';
import { currentCall } from '../platform/current-call';
import { runSteps } from '../platform/steps';
import { logoutXmpp } from '../session/logout';
import { requireXmpp } from '../session/runtime';
import { householdAccounts, startServer, type TestServer } from '../session/testing';
import { writeBeforeQuit } from './before-quit';
import { ErrorBoundary } from './ErrorBoundary';
import * as here from './testing/client';
import { openDeviceFrame } from './testing/frame';
import { watchWhatOpens } from './testing/what-is-open';

type Client = typeof here;

const LIMIT = { timeout: 20_000 };
const PIN = '24681357';

const { tracks, whatIsOpen, forget } = watchWhatOpens();

beforeAll(() => {
  here.startClient();
  here.becomeComputer();
});
beforeEach(forget);
afterEach(async () => {
  await here.leave();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  expect(whatIsOpen()).toEqual([]);
});

it('connects two people when the called one accepts, and carries what they write', async () => {
  const { mama, papa, papas } = await twoPeople();
  expect(papas.link.startLinkWith(mama.jid)).toBeNull();
  // One press too many doesn't ring anew.
  expect(papas.link.startLinkWith(mama.jid)).toBe('Ждём ответ. Окно Link открыто.');
  await reach(here, 'in');
  expect(here.useLinkSession.getState().peer).toBe(papa.jid);
  here.link.acceptLinkSession();
  await connected(here, papas);
  expect(noteOf(here)).toContain('Управление выключено, пока там не нажмут кнопку.');
  here.link.sendDeskChat('Привет');
  await vi.waitFor(() => expect(lines(papas)).toEqual(['Привет']), LIMIT);
  papas.link.sendDeskChat('И тебе');
  await vi.waitFor(() => expect(lines(here)).toEqual(['Привет', 'И тебе']), LIMIT);
  // Whoever is visited reads whose words these are, and doesn't take them for the application's.
  const shown = here.toasts().map(({ textContent }) => textContent);
  expect(shown).toContainEqual(expect.stringContaining('Папа: И тебе'));
  await here.link.endLinkSession();
  await reach(papas, 'idle');

  papas.link.startLinkWith(mama.jid);
  await reach(here, 'in');
  here.link.denyLinkSession();
  await vi.waitFor(() => expect(noteOf(papas)).toBe('Не пустили.'), LIMIT);
});

it('opens a computer by its PIN, but sends the proof only to whom the user has named', async () => {
  const { mama, papas } = await twoPeople();
  const number = here.getLinkDeskId() ?? '';
  expect(papas.link.startLinkByNumber(number, PIN)).toBeNull();
  await vi.waitFor(() => expect(papas.question()).toContain('Мама'), LIMIT);
  expect(here.useLinkSession.getState().phase).toBe('idle');
  const notify = vi.spyOn(getBridge(), 'notifyShow');
  papas.answerQuestion(true);
  await connected(here, papas);
  expect(here.toasts().map(({ textContent }) => textContent)).toContainEqual(
    expect.stringContaining('Папа вошёл по PIN'),
  );
  const notice = expect.objectContaining({ body: 'Папа вошёл по PIN' });
  expect(notify).toHaveBeenCalledWith(notice);
  await papas.link.endLinkSession();
  await reach(here, 'idle');

  await here.setLinkPin('11112222');
  papas.link.startLinkByNumber(number, PIN);
  await vi.waitFor(() => expect(noteOf(papas)).toBe('PIN не подошёл.'), LIMIT);
  expect(papas.question()).toBeUndefined();
  expect(papas.link.startLinkWith(mama.jid, '11112222')).toBeNull();
  await connected(here, papas);
  await here.link.endLinkSession();
});

it('rings on the dialled one of three devices alone', async () => {
  const { mama, papa } = await householdAccounts(await startServer());
  const [laptop, phone, papas] = await devices(3);
  laptop.becomeComputer();
  for (const client of [here, laptop]) await client.setLinkPin(PIN);
  // Whoever comes later would have to be compared first.
  await Promise.all([here, laptop, phone].map((client) => client.logIn(mama)));
  await papas.logIn(papa);
  await vi.waitFor(() => expect(papas.useLinkBook.getState().devices).toHaveLength(3), LIMIT);
  const seen = [here, phone].map(phasesOf);

  papas.link.startLinkByNumber(laptop.getLinkDeskId() ?? '', PIN);
  await vi.waitFor(() => expect(papas.question()).toBeDefined(), LIMIT);
  papas.answerQuestion(true);
  await connected(laptop, papas);
  await phone.link.endLinkSession();
  await here.link.endLinkSession();
  expect(papas.useLinkSession.getState().phase).toBe('up');
  await laptop.link.endLinkSession();
  await reach(papas, 'idle');
  expect(seen.map((phases) => phases())).toEqual([[], []]);

  // A name means the computers, and one answer is enough.
  papas.link.startLinkWith(mama.jid);
  await Promise.all([reach(here, 'in'), reach(laptop, 'in')]);
  here.link.acceptLinkSession();
  await connected(here, papas);
  await reach(laptop, 'idle');
  expect(seen[1]?.()).toEqual([]);
  await papas.link.endLinkSession();
  await reach(here, 'idle');

  // A PIN goes to the other one only when the user knows of it.
  await laptop.leave();
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  papas.link.startLinkWith(mama.jid, PIN);
  await vi.waitFor(() => expect(papas.question()).toContain('новый компьютер'), LIMIT);
  papas.answerQuestion(true);
  await connected(here, papas);
  await here.link.endLinkSession();
});

it('reaches somebody who comes online a moment later', async () => {
  const { mama, papa } = await householdAccounts(await startServer());
  const [papas] = await devices(1);
  await papas.logIn(papa);
  expect(papas.link.startLinkWith(mama.jid)).toBeNull();
  await here.logIn(mama);
  await reach(here, 'in');
  await papas.link.endLinkSession();
  await reach(here, 'idle');
});

it('rings as soon as the user has compared the device that calls', async () => {
  const { mama, papa, papas } = await twoPeople();
  for (const { deviceId } of await omemoManager.listContactDevices(papa.jid)) {
    setDeviceTrust(papa.jid, deviceId, 'untrusted');
  }
  papas.useLinkBook.setState({ devices: [] });
  papas.link.startLinkWith(mama.jid);
  await new Promise((resolve) => setTimeout(resolve, 3_000));
  expect(here.useLinkSession.getState().phase).toBe('idle');
  await here.approveDevices(papa.jid);
  await runSteps(omemoPlan.trustChanged);
  await reach(here, 'in');
  await papas.link.endLinkSession();
  await reach(here, 'idle');
});

it('rings again on a computer that starts anew while it rings', async () => {
  const { mama, papa } = await householdAccounts(await startServer());
  const frame = await openDeviceFrame();
  frame.client.becomeComputer();
  await Promise.all([here.logIn(mama), frame.client.logIn(papa)]);
  await knows(here);
  here.link.startLinkWith(papa.jid);
  await reach(frame.client, 'in');
  await frame.restart();
  frame.client.becomeComputer();
  await frame.client.logIn(papa);
  await reach(frame.client, 'in');
  frame.client.link.denyLinkSession();
  await vi.waitFor(() => expect(noteOf(here)).toBe('Не пустили.'), LIMIT);
});

it('tells whoever is let in no more that the computer is closed to them', async () => {
  const { mama, papa } = await householdAccounts(await startServer());
  const [papas] = await devices(1);
  papas.becomeComputer();
  await Promise.all([here.logIn(mama), papas.logIn(papa)]);
  await knows(here);
  papas.useSettings.setState({ linkDeny: [mama.jid] });
  const { setTimeout: later } = window;
  vi.spyOn(window, 'setTimeout').mockImplementation(((action: () => void, ms?: number) =>
    later(action, ms === 12_000 ? 1_000 : ms)) as typeof setTimeout);
  here.link.startLinkWith(papa.jid);
  const closed = 'Вам закрыли доступ к этому компьютеру.';
  await vi.waitFor(() => expect(noteOf(here)).toBe(closed), LIMIT);
});

it('keeps nobody waiting where no connection can be made', async () => {
  const { mama, papas } = await twoPeople();
  const fail = () => {
    throw new Error('no connections');
  };
  vi.stubGlobal('RTCPeerConnection', vi.fn(fail));
  papas.link.startLinkWith(mama.jid);
  await reach(here, 'in');
  here.link.acceptLinkSession();
  await vi.waitFor(() => expect(noteOf(here)).toBe('Канал Link не открылся.'), LIMIT);
  await reach(papas, 'idle');
});

it('joins two who call each other', async () => {
  const { mama, papa, papas } = await twoPeople();
  here.link.startLinkWith(papa.jid);
  papas.link.startLinkWith(mama.jid);
  // Only whoever might be seen by it is asked.
  await vi.waitFor(() => expect(here.useLinkSession.getState().phase).toMatch(/^(in|up)$/), LIMIT);
  here.link.acceptLinkSession();
  await connected(here, papas);
  await here.link.endLinkSession();
  await reach(papas, 'idle');
});

it('takes back a caller whose program was killed, and nobody else meanwhile', async () => {
  const server = await startServer({ turn: true });
  vi.stubGlobal('RTCPeerConnection', relaysAlone);
  const { mama, papa, stranger: baba } = await householdAccounts(server);
  await server.addContacts(mama.user, [{ jid: baba.jid }]);
  await server.addContacts(baba.user, [{ jid: mama.jid }]);
  const frame = await openDeviceFrame();
  const [babas] = await devices(1);
  await here.setLinkPin(PIN);
  await Promise.all([here.logIn(mama), frame.client.logIn(papa), babas.logIn(baba)]);
  await knows(frame.client);
  frame.client.link.startLinkWith(mama.jid, PIN);
  await connected(here, frame.client);
  await knows(babas);
  babas.link.startLinkWith(mama.jid, PIN);
  await vi.waitFor(() => expect(noteOf(babas)).toBe('Не пустили.'), LIMIT);
  expect(here.useLinkSession.getState()).toMatchObject({ phase: 'up', peer: papa.jid });

  // Nothing of its end arrives.
  await server.replaceRelay();
  await frame.restart();
  await frame.client.logIn(papa);
  await knows(frame.client);
  expect(here.useLinkSession.getState()).toMatchObject({ phase: 'up', lost: true });
  frame.client.link.startLinkWith(mama.jid, PIN);
  await connected(frame.client, here);
  await here.link.endLinkSession();
});

it('finds another way when the relay between the two has died, also without the server', async () => {
  const server = await startServer({ turn: true });
  const link = await server.openLink();
  const { mama, papas } = await twoPeople(server, link.wsUrl);
  vi.stubGlobal('RTCPeerConnection', relaysAlone);
  papas.link.startLinkWith(mama.jid, PIN);
  await connected(here, papas);
  for (const isLineCut of [false, true]) {
    if (isLineCut) await link.cut();
    await server.replaceRelay();
    await vi.waitFor(() => expect(here.useLinkSession.getState().lost).toBe(true), LIMIT);
    expect(here.link.sendDeskChat(`Слышно? ${isLineCut}`)).toBeNull();
    if (isLineCut) await link.restore();
    await vi.waitFor(() => expect(lines(papas).at(-1)).toBe(`Слышно? ${isLineCut}`), LIMIT);
    await vi.waitFor(() => {
      for (const { useLinkSession } of [here, papas]) {
        expect(useLinkSession.getState()).toMatchObject({ phase: 'up', lost: false });
      }
    }, LIMIT);
  }
  await papas.link.endLinkSession();
  await reach(here, 'idle');
});

it('closes the visited computer when the path stays away, and lets the caller try again', async () => {
  const server = await startServer({ turn: true });
  vi.stubGlobal('RTCPeerConnection', relaysAlone);
  const { mama, papas } = await twoPeople(server);
  const papasPage = [...document.querySelectorAll('iframe')].at(-1)?.contentWindow;
  if (!papasPage) throw new Error('no second client');
  Object.assign(papasPage, { RTCPeerConnection: relaysAlone });
  const losePath = async (page: Window) => {
    papas.link.startLinkWith(mama.jid, PIN);
    await connected(here, papas);
    const later = page.setTimeout.bind(page);
    const hurry = vi.spyOn(page, 'setTimeout');
    hurry.mockImplementation((action, ms) => later(action, ms === 30_000 ? 0 : ms));
    // The other side may find a new path first.
    await vi.waitFor(async () => {
      await server.replaceRelay();
      await vi.waitFor(() => expect(here.useDeskState.getState().open).toBe(false), 8_000);
    }, LIMIT);
    hurry.mockRestore();
  };
  await losePath(window);
  expect(noteOf(here)).toBe('Связь не вернулась за 30 с. Сеанс закрыт.');
  await reach(papas, 'idle');

  await losePath(papasPage);
  await reach(papas, 'ask');
  expect(noteOf(papas)).toBe('Связь не вернулась за 30 с.');
  expect(papas.link.retryLinkSession()).toBeNull();
  await connected(here, papas);
  await here.link.endLinkSession();
  await reach(papas, 'idle');
  expect(papas.link.retryLinkSession()).toBe('Повторять нечего');
});

it('lets somebody in as soon as a line is back that has broken while it rang', async () => {
  const server = await startServer();
  const link = await server.openLink();
  const { mama, papas } = await twoPeople(server, link.wsUrl);
  papas.link.startLinkWith(mama.jid);
  await reach(here, 'in');
  await link.cut();
  await vi.waitFor(() => expect(useSession.getState().conn).not.toBe('online'));
  here.link.acceptLinkSession();
  await link.restore();
  await connected(here, papas);
  await here.link.endLinkSession();
});

it('waits for a server that takes its time to name relays', async () => {
  const { papa, papas } = await twoPeople();
  const { iqCaller } = requireXmpp();
  const request = iqCaller.request.bind(iqCaller);
  vi.spyOn(iqCaller, 'request').mockImplementation(async (iq, ...more) => {
    if (iq.getChild('services')) await new Promise((resolve) => setTimeout(resolve, 4_000));
    return request(iq, ...more);
  });
  here.link.startLinkWith(papa.jid);
  await reach(papas, 'in');
  papas.link.acceptLinkSession();
  await connected(here, papas);
  await here.link.endLinkSession();
});

it('carries voices while the microphones are on', async () => {
  const { mama, papa, papas } = await twoPeople();
  const players: HTMLAudioElement[] = [];
  vi.stubGlobal(
    'Audio',
    class extends Audio {
      constructor() {
        super();
        players.push(this);
      }
    },
  );
  papas.link.startLinkWith(mama.jid, PIN);
  await connected(here, papas);
  const stream = players[0]?.srcObject;
  if (!(stream instanceof MediaStream)) throw new Error('nothing to hear');
  const meter = measureAmplitude(stream);
  const hears = (isSound: boolean) =>
    vi.waitFor(() => expect(meter.read() > 0.001).toBe(isSound), { ...LIMIT, interval: 10 });
  await hears(false);
  expect(await papas.link.setDeskMic(true)).toBeNull();
  await hears(true);
  expect(papas.useDeskState.getState().micOn).toBe(true);
  expect(await here.link.setDeskMic(true)).toBeNull();
  expect(tracks().map(({ readyState }) => readyState)).toEqual(['live']);
  await here.link.setDeskMic(false);
  expect(tracks().map(({ readyState }) => readyState)).toEqual(['ended']);

  expect(await here.link.setDeskMic(true)).toBeNull();
  // A call between the same two carries that voice already.
  const call = { state: 'active', peerJid: papa.jid } as CallSession;
  vi.spyOn(callController, 'current', 'get').mockReturnValue(call);
  callController.setMinimized(false);
  await vi.waitFor(() => expect(here.useDeskState.getState().micOn).toBe(false));
  expect(await here.link.setDeskMic(true)).toContain('в звонке');
  meter.stop();
  await here.link.endLinkSession();
});

it.each([
  ['logs out', logoutXmpp],
  ['quits', writeBeforeQuit],
  ['is left with the crash screen', crash],
])('leaves no visitor behind when the user %s', async (_how, end) => {
  const { mama, papas } = await twoPeople();
  papas.link.startLinkWith(mama.jid, PIN);
  await connected(here, papas);
  await here.link.setDeskMic(true);
  await end();
  await vi.waitFor(() => expect(papas.useLinkSession.getState().phase).toBe('idle'), 3_000);
  expect([...whatIsOpen(), currentCall.isPresent()]).toEqual([false]);
});

it('reaches a computer whose clock is hours off', async () => {
  const now = Date.now;
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 5 * 3_600_000);
  const { mama, papas } = await twoPeople();
  papas.link.startLinkWith(mama.jid, PIN);
  await connected(here, papas);
  await papas.link.endLinkSession();
  await reach(here, 'idle');
});

function Broken(): never {
  throw new Error('broken');
}

async function crash(): Promise<void> {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const root = createRoot(document.createElement('div'));
  root.render(createElement(ErrorBoundary, null, createElement(Broken)));
  await vi.waitFor(() => expect(here.useLinkSession.getState().phase).toBe('idle'));
  root.unmount();
}

/** As in a network that lets nothing else through. */
const relaysAlone = class extends RTCPeerConnection {
  constructor(options?: RTCConfiguration) {
    super({ ...options, iceTransportPolicy: 'relay' });
  }
};

async function twoPeople(home?: TestServer, wsUrl?: string) {
  const { mama, papa } = await householdAccounts(home ?? (await startServer()));
  const [papas] = await devices(1);
  await here.setLinkPin(PIN);
  await Promise.all([here.logIn({ ...mama, ...(wsUrl && { wsUrl }) }), papas.logIn(papa)]);
  await knows(papas);
  return { mama, papa, papas };
}

async function devices<Count extends 1 | 3>(count: Count) {
  const frames = await Promise.all(Array.from({ length: count }, openDeviceFrame));
  return frames.map(({ client }) => client) as Count extends 1
    ? [Client]
    : [Client, Client, Client];
}

/** Cards come a moment after the login. */
async function knows(client: Client): Promise<void> {
  await vi.waitFor(() => expect(client.useLinkBook.getState().devices).not.toEqual([]), LIMIT);
}

async function reach(client: Client, phase: LinkPhase): Promise<void> {
  await vi.waitFor(() => expect(client.useLinkSession.getState().phase).toBe(phase), LIMIT);
}

async function connected(...clients: Client[]): Promise<void> {
  for (const client of clients) {
    await vi.waitFor(() => expect(client.useDeskState.getState().open).toBe(true), LIMIT);
  }
}

const lines = (client: Client) => client.useDeskState.getState().chat.map(({ text }) => text);
const noteOf = (client: Client) => client.useLinkSession.getState().note;

/** All that a device goes through from now on. */
function phasesOf({ useLinkSession }: Client): () => LinkPhase[] {
  const phases: LinkPhase[] = [];
  useLinkSession.subscribe(({ phase }, before) => {
    if (phase !== before.phase) phases.push(phase);
  });
  return () => phases;
}
