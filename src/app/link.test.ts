import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { LinkPhase } from '../link/state';
import { householdAccounts, startServer } from '../session/testing';
import * as here from './testing/client';
import { openDeviceFrame } from './testing/frame';
import { watchWhatOpens } from './testing/what-is-open';

type Client = typeof here;

const LIMIT = { timeout: 20_000 };
const PIN = '24681357';

const { whatIsOpen, forget } = watchWhatOpens();

beforeAll(() => {
  here.startClient();
  here.becomeComputer();
});
beforeEach(forget);
afterEach(async () => {
  await here.leave();
  vi.restoreAllMocks();
  expect(whatIsOpen()).toEqual([]);
});

it('connects two people when the called one accepts, and carries what they write', async () => {
  const { mama, papa, papas } = await twoPeople();
  expect(papas.link.startLinkWith(mama.jid)).toBeNull();
  await reach(here, 'in');
  expect(here.useLinkSession.getState().peer).toBe(papa.jid);
  here.link.acceptLinkSession();
  await connected(here, papas);
  const lines = (client: Client) => client.useDeskState.getState().chat.map(({ text }) => text);
  here.link.sendDeskChat('Привет');
  await vi.waitFor(() => expect(lines(papas)).toEqual(['Привет']), LIMIT);
  papas.link.sendDeskChat('И тебе');
  await vi.waitFor(() => expect(lines(here)).toEqual(['Привет', 'И тебе']), LIMIT);
  await here.link.endLinkSession();
  await reach(papas, 'idle');
});

it('opens a computer by its PIN, but sends the proof only to whom the user has named', async () => {
  const { mama, papas } = await twoPeople();
  const number = here.getLinkDeskId() ?? '';
  expect(papas.link.startLinkByNumber(number, PIN)).toBeNull();
  await vi.waitFor(() => expect(papas.question()).toContain('Мама'), LIMIT);
  expect(here.useLinkSession.getState().phase).toBe('idle');
  papas.answerQuestion(true);
  await connected(here, papas);
  expect(here.toasts().map(({ textContent }) => textContent)).toContainEqual(
    expect.stringContaining('Папа вошёл по PIN'),
  );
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
});

it('joins two who call each other', async () => {
  const { mama, papa, papas } = await twoPeople();
  here.link.startLinkWith(papa.jid);
  papas.link.startLinkWith(mama.jid);
  await connected(here, papas);
  await here.link.endLinkSession();
  await reach(papas, 'idle');
});

it('takes back a caller whose program has ended, and nobody else meanwhile', async () => {
  const server = await startServer();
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

  await frame.restart();
  await frame.client.logIn(papa);
  await knows(frame.client);
  frame.client.link.startLinkWith(mama.jid, PIN);
  await connected(frame.client, here);
  await here.link.endLinkSession();
});

async function twoPeople() {
  const { mama, papa } = await householdAccounts(await startServer());
  const [papas] = await devices(1);
  await here.setLinkPin(PIN);
  await Promise.all([here.logIn(mama), papas.logIn(papa)]);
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

const noteOf = (client: Client) => client.useLinkSession.getState().note;

/** All that a device goes through from now on. */
function phasesOf({ useLinkSession }: Client): () => LinkPhase[] {
  const phases: LinkPhase[] = [];
  useLinkSession.subscribe(({ phase }, before) => {
    if (phase !== before.phase) phases.push(phase);
  });
  return () => phases;
}
