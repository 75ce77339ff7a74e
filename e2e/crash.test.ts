import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createHistory } from '../src/host/files/history';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

const ROUNDS = 3;
const MAMA = 'mama@household.test';
const PAPA = 'papa@household.test';
/** What was shown longer ago than this has reached the disk. */
const SAFE_AFTER_MS = 1200;

let server: Awaited<ReturnType<typeof startServer>>;
beforeEach(async () => {
  server = await startServer(['mama']);
});
afterEach(endAll);

it('loses no message that was shown when it is killed again and again', async () => {
  const first = launch({ flags: server.chromiumFlags });
  const page = await first.page();
  await logInAsNew(page, 'mama', 'secret');
  await first.waitForLog('MARKER|OMEMO_READY');
  await first.quit();

  const { home } = first;
  const sent: string[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const app = launch({ home, flags: server.chromiumFlags });
    const online = () => app.log().match(/carbons enabled/g) ?? [];
    const before = online().length;
    await expect.poll(online, LIMIT).not.toHaveLength(before);
    const killAt = Date.now() + 2000 + Math.random() * 3000;
    while (Date.now() < killAt) {
      const id = `m${sent.length}`;
      sent.push(id);
      const from = `from="${PAPA}/phone" to="${MAMA}"`;
      await server.deliver(`<message type="chat" id="${id}" ${from}><body>${id}</body></message>`);
      await sleep(Math.random() * 60);
    }
    const killedAt = Date.now();
    app.child.kill('SIGKILL');
    await app.ended;
    await sleep(500);
    const shown = [...app.log().matchAll(/^(\S+) #\d+ \[INFO\] \[msg\] recv \{"id":"(m\d+)"/gm)]
      .filter(([, time]) => Date.parse(time ?? '') < killedAt - SAFE_AFTER_MS)
      .map(([, , id]) => id);
    expect(shown.length).toBeGreaterThan(0);
    expect(await stored(home)).toEqual(expect.arrayContaining(shown));
  }

  launch({ home, flags: server.chromiumFlags });
  await expect.poll(() => stored(home), LIMIT).toEqual(sent);
}, 600_000);

async function stored(home: string): Promise<unknown[]> {
  const { handlers } = createHistory({ folder: join(home, 'RuredazIdar'), log: () => undefined });
  const { chats } = await handlers.historyGetAll(MAMA);
  return (chats[`${MAMA}|${PAPA}`] ?? []).map((message) => (message as { id: string }).id);
}
