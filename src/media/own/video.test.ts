import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { OwnVideo } from './video';

let life: AbortController;
let video: OwnVideo;
/** What the others have been sent, one after the other. */
let sent: (MediaStreamTrack | null)[];

beforeEach(() => {
  life = new AbortController();
  sent = [];
  video = new OwnVideo({
    life: life.signal,
    log: () => {},
    send: async (track) => sent.push(track),
    sendComputerSound: async () => {},
    onChange: () => {},
  });
});
afterEach(() => {
  life.abort();
  vi.restoreAllMocks();
});

it('shows nothing while the camera is held, also when that begins while it opens', async () => {
  const opening = video.setCamera(true);
  const held = video.holdCamera(true);
  await Promise.all([opening, held]);
  expect(video.isCameraOn).toBe(false);
  // As between two calls that follow one another.
  const back = video.holdCamera(false);
  await video.holdCamera(true);
  await back;
  await video.setCamera(true);
  expect(sent.filter(Boolean)).toEqual([]);
  await video.holdCamera(false);
  expect(sent.at(-1)?.readyState).toBe('live');
});

it('stays off after it was held when it has been switched off, or has ended by itself', async () => {
  await video.holdCamera(true);
  await video.setCamera(true);
  await video.setCamera(false);
  await video.holdCamera(false);
  expect(video.isCameraOn).toBe(false);
  await video.setCamera(true);
  video.track?.dispatchEvent(new Event('ended'));
  await video.holdCamera(true);
  await video.holdCamera(false);
  expect(video.isCameraOn).toBe(false);
});

it('can be tried again when the camera hasn’t opened', async () => {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValueOnce(new Error('busy'));
  await expect(video.setCamera(true)).rejects.toMatchObject({ code: 'camera_not_opened' });
  await video.holdCamera(true);
  await video.holdCamera(false);
  expect(video.isCameraOn).toBe(false);
  await video.setCamera(true);
  expect(video.isCameraOn).toBe(true);
});
