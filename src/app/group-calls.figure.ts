import { beforeAll, vi } from 'vitest';
import { figure, timed } from '../../bench/figure';
import { liveRoom } from '../chats/live-rooms';
import { startServer } from '../session/testing';
import { roomCallManager, startClient } from './testing/client';
import { LIMIT, makeGroup } from './testing/group';
import { connectPlainly, firstSound } from './testing/plain-call';

const OTHERS = 3;

let family: Awaited<ReturnType<typeof makeGroup>>;

beforeAll(async () => {
  startClient();
  family = await makeGroup(await startServer(), OTHERS);
  const [, ...others] = family.managers;
  await Promise.all(others.map((manager) => manager.join(family.room, { silent: true })));
}, 120_000);

figure('group.join', {
  value: joinGroup,
  baseline: () => timed(() => Promise.all(Array.from({ length: OTHERS }, connectPlainly))),
});

/** From the press to the first sound of the last of the others. */
async function joinGroup(): Promise<number> {
  const { room } = family;
  const passedMs = await timed(async () => {
    await roomCallManager.join(room, { silent: true });
    const streams = () =>
      roomCallManager.snapshot()?.peers.flatMap(({ stream }) => stream ?? []) ?? [];
    await vi.waitUntil(() => streams().length === OTHERS, { ...LIMIT, interval: 10 });
    await Promise.all(streams().map(firstSound));
  });
  await roomCallManager.leave();
  await vi.waitUntil(() => liveRoom(room).callers.size === OTHERS, LIMIT);
  return passedMs;
}
