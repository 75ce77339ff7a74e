import { expect, it, vi } from 'vitest';
import { installSubstitutes } from '../bridge/bridge';
import { queueDisplayCapture } from './capture-queue';
import { createPlatform, createSettings } from './services';

it('captures one screen after another, also after a failure', async () => {
  const order: string[] = [];
  const first = queueDisplayCapture(async () => {
    await new Promise((resolve) => setTimeout(resolve, 20));
    order.push('first');
    throw new Error('refused');
  });
  const second = queueDisplayCapture(async () => order.push('second'));
  await expect(first).rejects.toThrow('refused');
  await second;
  expect(order).toEqual(['first', 'second']);
});

it.each([
  [{ frameRate: 0, height: 1080 }, 1, 1920],
  [{ frameRate: 120, height: 720 }, 60, 1280],
  [{}, 30, undefined],
])('asks the screen for what fits: %j', async (options, rate, width) => {
  const getDisplayMedia = vi
    .spyOn(navigator.mediaDevices, 'getDisplayMedia')
    .mockResolvedValue(new MediaStream());
  const result = await createPlatform().media.screen(options);
  expect(result).toMatchObject({ ok: true, value: { kind: 'screen' } });
  const wish = getDisplayMedia.mock.lastCall?.[0]?.video as MediaTrackConstraints;
  expect(wish.frameRate).toEqual({ ideal: rate, max: rate });
  expect(wish.width).toEqual(width && { ideal: width, max: width });
});

it('gives each of two captures at once the source that it has asked for', async () => {
  let granted = '';
  installSubstitutes({
    async prepareDisplayCapture({ sourceId }) {
      granted = sourceId;
      return sourceId !== 'window:closed';
    },
  });
  const captured: string[] = [];
  vi.spyOn(navigator.mediaDevices, 'getDisplayMedia').mockImplementation(async () => {
    captured.push(granted);
    return new MediaStream();
  });
  const ids = ['screen:1', 'window:closed', 'window:2'];
  const { media } = createPlatform();
  const results = await Promise.all(ids.map((sourceId) => media.screen({ sourceId })));
  expect(results.map(({ ok }) => ok)).toEqual([true, false, true]);
  expect(captured).toEqual(['screen:1', 'window:2']);
});

it('opens only https links and allows only socket addresses with a host', async () => {
  const { externalLinks, realtime } = createPlatform();
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  expect(await externalLinks.open('http://a.example')).toMatchObject({ reason: 'not-allowed' });
  expect(await externalLinks.open('https://a.example')).toMatchObject({ ok: true });
  expect(open).toHaveBeenCalledOnce();
  expect(await realtime.allow('wss://')).toMatchObject({ reason: 'not-allowed' });
  expect(await realtime.allow('wss://a')).toMatchObject({ ok: true });
});

it('reads a damaged setting as absent and tells listeners of a change', () => {
  const settings = createSettings();
  const heard = vi.fn();
  settings.subscribe(heard);
  settings.set('volume', 5);
  expect([settings.get('volume'), heard.mock.calls]).toEqual([5, [['volume', 5]]]);
  localStorage.setItem('orvanta.channels.setting.volume', '{');
  expect(settings.get('volume')).toBeUndefined();
});
