import { expect, it, vi } from 'vitest';
import { OwnVideo } from '../../media/own/video';
import { cameraSizeFor } from './camera-size';

it('films smaller pictures as soon as there are many to send them to', async () => {
  const life = new AbortController();
  let others = 3;
  const video = new OwnVideo({
    life: life.signal,
    log: () => {},
    cameraSize: () => cameraSizeFor(others).camera,
    send: async () => {},
    sendComputerSound: async () => {},
    onChange: () => {},
  });
  const size = () => video.track?.getSettings();
  await video.setCamera(true);
  expect(size()).toMatchObject({ width: 1280, height: 720 });
  others = 4;
  await video.fitCamera();
  await vi.waitFor(() => expect(size()).toMatchObject({ width: 640, height: 360 }));
  expect(size()?.frameRate).toBeLessThanOrEqual(15);
  life.abort();
});
