import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { CallSession } from '../calls/types';
import { householdAccounts, startServer, type TestAccount } from '../session/testing';
import { callController, leave, logIn, startClient } from './testing/client';
import { openClientFrame } from './testing/frame';

type Client = typeof import('./testing/client');

const LIMIT = { timeout: 20_000 };

beforeEach(startClient);
afterEach(leave);

it('connects two people who hear each other, and ends for both', async () => {
  const { other, papa } = await twoPeople();
  const states = recordStates({ callController } as Client);
  await callController.startOutgoing(papa.jid, ['audio']);
  await vi.waitFor(() => expect(other.callController.current?.state).toBe('ringing'), LIMIT);
  await other.callController.acceptIncoming();
  await vi.waitFor(() => expect(callController.current?.state).toBe('active'), LIMIT);
  await vi.waitFor(() => expect(other.callController.current?.state).toBe('active'), LIMIT);
  await other.callController.hangup();
  await vi.waitFor(() => expect(callController.current).toBeNull(), LIMIT);
  expect(states()).toEqual(['proposing', 'ringing', 'connecting', 'active', 'ended']);
});

async function twoPeople(): Promise<{ other: Client; mama: TestAccount; papa: TestAccount }> {
  const server = await startServer();
  const { mama, papa } = await householdAccounts(server);
  const frame = await openClientFrame();
  await Promise.all([logIn(mama), frame.client.logIn(papa)]);
  return { other: frame.client, mama, papa };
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
