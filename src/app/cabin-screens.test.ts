import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { ScreenShareChoice } from '../calls/ui/screen/screen-mode';
import { sharedServer } from '../session/testing';
import { leave, musicRoomManager, startClient, useScreens } from './testing/client';
import { LIMIT, makeGroup } from './testing/group';
import { watchWhatOpens } from './testing/what-is-open';

const FILM: ScreenShareChoice = {
  ...{ resolution: '1080p', frameRate: 30, contentHint: 'motion', audio: true },
};

const { whatIsOpen, forget } = watchWhatOpens();
let family: Awaited<ReturnType<typeof makeGroup>>;

beforeAll(async () => {
  startClient();
  family = await makeGroup(await sharedServer(), 2, 'cabin');
  forget();
}, 90_000);
afterEach(async () => {
  const managers = [musicRoomManager, ...family.clients.map((client) => client.musicRoomManager)];
  await Promise.all(managers.map((manager) => manager.close()));
  expect(whatIsOpen()).toEqual([]);
});
afterAll(async () => {
  await leave();
  family.remove();
});

it('shows a screen with its sound', async () => {
  const { room, clients } = family;
  const [papa, olya] = clients;
  if (!papa || !olya) throw new Error('nobody');
  musicRoomManager.open(room);
  for (const client of clients) client.musicRoomManager.open(room);
  await musicRoomManager.screens?.share(FILM);
  for (const { useCabin, useScreens: screens, musicRoomManager: manager } of clients) {
    const sharer = () =>
      [...(useCabin.getState().people.get(room) ?? [])].find(([, said]) => said.screen)?.[0];
    await vi.waitFor(() => expect(sharer()).toBeTruthy(), LIMIT);
    await manager.screens?.watch(sharer() ?? '');
    await vi.waitFor(
      () => expect(screens.getState().watched).toMatchObject({ hasSound: true }),
      LIMIT,
    );
  }
  expect(useScreens.getState().viewers).toHaveLength(2);
});
