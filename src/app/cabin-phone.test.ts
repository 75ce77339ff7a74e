import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startPhone } from '../bridge/testing/phone';
import { householdAccounts } from '../session/testing';
import {
  createMusicRoom,
  leave,
  logIn,
  musicRoomManager,
  startClient,
  useOpenCabin,
} from './testing/client';

let current = '';
const report = () => ({ current, available: [current, 'speaker'] });
const setSpeaker = vi.fn(report);
let stopPhone = () => {};

beforeAll(async () => {
  const service = { start: report, setMix: report, stop: report, setSpeaker };
  stopPhone = startPhone({ CallAudio: { ...service, requestCallPermissions: () => ({}) } }).stop;
  startClient();
  await logIn((await householdAccounts()).mama);
});
afterAll(async () => {
  await leave();
  stopPhone();
});

it('lets the room hear a cabin on a phone, but nobody beside a headset', async () => {
  const room = await createMusicRoom('Гостиная');
  const talkOn = async (route: string) => {
    current = route;
    setSpeaker.mockClear();
    musicRoomManager.open(room);
    const voice = () => useOpenCabin.getState().cabin?.voice;
    await vi.waitFor(() => expect(voice()).toBe('on'), { timeout: 20_000 });
    await new Promise((resolve) => setTimeout(resolve, 100));
    await musicRoomManager.close();
    return setSpeaker.mock.calls;
  };
  expect(await talkOn('earpiece')).toEqual([[{ on: true }]]);
  expect(await talkOn('bt')).toEqual([]);
});
