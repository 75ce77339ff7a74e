import { Capacitor } from '@capacitor/core';
import { afterEach, expect, it, vi } from 'vitest';
import { useSettings } from '../../platform/settings';
import { micConstraints } from './capture';
import { micChangeReason, watchMicrophone } from './microphone-watch';
import { openDevices } from './recording';

let life = new AbortController();

afterEach(() => {
  life.abort();
  life = new AbortController();
  vi.restoreAllMocks();
});

const HEADSET = { deviceId: 'headset', groupId: 'usb' };
const BUILT_IN = { deviceId: 'laptop', groupId: 'board' };
const standard = ({ groupId }: { groupId: string }) => ({ deviceId: 'default', groupId });
const live = (device: { deviceId: string; groupId: string }) =>
  ({ readyState: 'live', ...device }) as const;

it.each([
  ['the device in use', 'headset', live(HEADSET), [HEADSET, BUILT_IN], null],
  ['the same device by another id', 'headset', live(standard(HEADSET)), [HEADSET], null],
  [
    'a device that has ended',
    '',
    { ...HEADSET, readyState: 'ended' } as const,
    [BUILT_IN],
    'ended',
  ],
  ['the chosen device coming back', 'headset', live(BUILT_IN), [HEADSET, BUILT_IN], 'chosen-back'],
  ['another default', 'default', live(BUILT_IN), [standard(HEADSET), BUILT_IN], 'default-changed'],
  ['a list without names', 'headset', live(BUILT_IN), [{ deviceId: '', groupId: '' }], null],
])('judges %s', (_case, chosenId, track, inputs, reason) => {
  expect(micChangeReason({ track, chosenId, inputs })).toBe(reason);
});

it.each(['web', 'android'])(
  'replaces a microphone that has gone, as mute as it was, and closes the new one: %s',
  async (platform) => {
    vi.spyOn(Capacitor, 'getPlatform').mockReturnValue(platform);
    useSettings.getState().patch({ noiseSuppression: 'normal' });
    const stream = await openDevices(await micConstraints(), life.signal);
    const [old] = stream.getAudioTracks();
    if (!old) throw new Error('no microphone');
    old.enabled = false;
    const onReopened = vi.fn();
    const ignore = () => {};
    const { signal } = life;
    watchMicrophone({ stream, life: signal, onReopening: ignore, onLost: ignore, onReopened });

    old.stop();
    old.dispatchEvent(new Event('ended'));
    await vi.waitFor(() => expect(onReopened).toHaveBeenCalledOnce());
    const [next] = stream.getTracks();
    expect(next).not.toBe(old);
    expect(next).toMatchObject({ enabled: false, readyState: 'live' });

    useSettings.getState().patch({ noiseSuppression: 'off' });
    await vi.waitFor(() => expect(onReopened).toHaveBeenCalledTimes(2));
    const [plain] = stream.getTracks();
    expect(plain?.getSettings().noiseSuppression).toBe(false);
    life.abort();
    expect([next, plain].map((track) => track?.readyState)).toEqual(['ended', 'ended']);
  },
);

it('gives up a microphone that keeps ending', async () => {
  const stream = await openDevices(await micConstraints(), life.signal);
  const [onReopened, onLost] = [vi.fn(), vi.fn()];
  watchMicrophone({ stream, life: life.signal, onReopening: () => {}, onLost, onReopened });
  const endAgain = () => {
    const [track] = stream.getAudioTracks();
    track?.stop();
    track?.dispatchEvent(new Event('ended'));
  };
  for (const times of [1, 2, 3]) {
    endAgain();
    await vi.waitFor(() => expect(onReopened).toHaveBeenCalledTimes(times), { timeout: 3000 });
  }
  endAgain();
  await vi.waitFor(() => expect(onLost).toHaveBeenCalledOnce(), { timeout: 3000 });
  expect(onReopened).toHaveBeenCalledTimes(3);
});
