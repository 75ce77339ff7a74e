import { mkdtemp, rm } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { joinHousehold } from './shared.mjs';

function isServed(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const line = connect(port, '127.0.0.1', () => resolve(true));
    line.on('error', () => resolve(false));
    line.on('connect', () => line.destroy());
  });
}

it('is one server for everybody who joins, and ends after the last has left', {
  timeout: 60_000,
}, async () => {
  const folder = await mkdtemp(join(tmpdir(), 'household-shared-'));
  const [first, second] = await Promise.all([joinHousehold({ folder }), joinHousehold({ folder })]);
  expect(first.wsUrl).toBe(second.wsUrl);
  expect(first.accounts).toHaveLength(2);
  // Any page in a browser could ask so, and would be let in with the passwords that everybody knows.
  const { status } = await fetch(`http://127.0.0.1:${first.ports.http}/xmpp-websocket`);
  expect(status).toBe(404);

  first.leave();
  const third = await joinHousehold({ folder });
  expect(third.wsUrl).toBe(first.wsUrl);

  second.leave();
  third.leave();
  await expect.poll(() => isServed(first.ports.https), { timeout: 30_000 }).toBe(false);
  await expect.poll(() => isServed(first.ports.turn), { timeout: 30_000 }).toBe(false);
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});
