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

beforeAll(here.startClient);
beforeEach(forget);
afterEach(async () => {
  await here.leave();
  vi.restoreAllMocks();
  expect(whatIsOpen()).toEqual([]);
});

it('lets somebody in whom the user accepts, and carries what they write', async () => {
  const { mama, papa, other } = await twoPeople();
  await vi.waitFor(() => expect(other.useLinkBook.getState().devices).toHaveLength(1), LIMIT);
  expect(other.link.startLinkWith(mama.jid)).toBeNull();
  await reach(here, 'in');
  expect(here.useLinkSession.getState().peer).toBe(papa.jid);
  expect(here.link.acceptLinkSession()).toBeNull();
  await connected(here, other);
  expect(here.link.sendDeskChat('Привет')).toBeNull();
  expect(other.link.sendDeskChat('И тебе')).toBeNull();
  const lines = (client: Client) => client.useDeskState.getState().chat.map(({ text }) => text);
  await vi.waitFor(
    () =>
      expect([lines(here), lines(other)]).toEqual([
        ['Привет', 'И тебе'],
        ['И тебе', 'Привет'],
      ]),
    LIMIT,
  );
  await here.link.endLinkSession();
  await reach(other, 'idle');
});

async function twoPeople() {
  const { mama, papa } = await householdAccounts(await startServer());
  const { client: other } = await openDeviceFrame();
  here.becomeComputer();
  await Promise.all([here.logIn(mama), other.logIn(papa)]);
  return { mama, papa, other };
}

async function reach(client: Client, phase: LinkPhase): Promise<void> {
  await vi.waitFor(() => expect(client.useLinkSession.getState().phase).toBe(phase), LIMIT);
}

async function connected(...clients: Client[]): Promise<void> {
  for (const client of clients) {
    await vi.waitFor(() => expect(client.useDeskState.getState().open).toBe(true), LIMIT);
  }
}
void PIN;
