import { beforeEach, expect, it, vi } from 'vitest';
import { openDevices, startRecording } from './recording';

const TYPES = ['video/never-heard-of', 'video/webm;codecs=vp8,opus'];
const WITH_BOTH = { audio: true, video: { width: 320, height: 240 } };

let owner: AbortController;
beforeEach(() => {
  owner = new AbortController();
  return () => owner.abort();
});

async function record(onBreak = () => {}) {
  const { signal } = owner;
  const stream = await openDevices(WITH_BOTH, signal);
  const states = () => stream.getTracks().map(({ readyState }) => readyState);
  return { stream, states, recording: startRecording(stream, { signal, types: TYPES, onBreak }) };
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

it('gives a film with everything that was recorded, without the pauses', async () => {
  const { recording } = await record();
  await pause(700);
  recording.pause();
  await pause(1500);
  recording.resume();
  await pause(700);
  const film = await recording.finish();
  expect(film.type).toBe('video/webm');
  const lengthS = await lengthOf(film);
  expect(lengthS).toBeGreaterThan(1);
  expect(lengthS).toBeLessThan(2.5);
});

it('closes the devices and gives nothing when its owner goes away', async () => {
  const { states, recording } = await record();
  await pause(300);
  const film = recording.finish();
  owner.abort();
  await expect(film).rejects.toThrow();
  expect(states()).toEqual(['ended', 'ended']);
});

it('closes devices that the user allows only after the owner has gone', async () => {
  const capture = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
  const opening = openDevices(WITH_BOTH, owner.signal);
  owner.abort();
  await expect(opening).rejects.toThrow();
  const stream = await capture.mock.results[0]?.value;
  expect(stream.getTracks()).toMatchObject([{ readyState: 'ended' }, { readyState: 'ended' }]);
});

it('keeps what was recorded until the devices were gone', async () => {
  const onBreak = vi.fn();
  const { stream, recording } = await record(onBreak);
  await pause(700);
  for (const track of stream.getTracks()) track.stop();
  await vi.waitFor(() => expect(onBreak).toHaveBeenCalledOnce());
  expect(await lengthOf(await recording.finish())).toBeGreaterThan(0.3);
});

/** A film of a recorder says how long it is only at its end. */
async function lengthOf(film: Blob): Promise<number> {
  const video = document.createElement('video');
  video.src = URL.createObjectURL(film);
  video.addEventListener('loadedmetadata', () => {
    video.currentTime = 1e101;
  });
  await vi.waitFor(() => expect(video.duration).toBeLessThan(100));
  URL.revokeObjectURL(video.src);
  return video.duration;
}
