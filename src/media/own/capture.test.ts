import { beforeEach, describe, expect, it, vi } from 'vitest';
import { useSettings } from '../../platform/settings';
import {
  callMediaConstraints,
  defaultCameraFacing,
  micConstraints,
  noiseSuppressionOn,
} from './capture';
import {
  applyAudioOutput,
  listMediaDevices,
  nameMediaDevices,
  resolveMediaDevices,
} from './devices';

const { mediaDevices } = navigator;
const device = (kind: MediaDeviceKind, deviceId: string, label = deviceId) =>
  ({ kind, deviceId, label, groupId: '' }) as MediaDeviceInfo;
const attach = (...devices: MediaDeviceInfo[]) =>
  vi.spyOn(mediaDevices, 'enumerateDevices').mockResolvedValue(devices);

beforeEach(() => {
  vi.restoreAllMocks();
  useSettings.getState().resetMediaToSystemDefault();
  useSettings.getState().patch({ noiseSuppression: 'normal' });
});

describe('the device to capture from', () => {
  it.each<[string, string, MediaDeviceInfo[]]>([
    ['chosen', 'chosen', [device('audioinput', 'default'), device('audioinput', 'chosen')]],
    ['default', 'gone', [device('audioinput', 'a'), device('audioinput', 'default')]],
    ['communications', 'gone', [device('audioinput', 'a'), device('audioinput', 'communications')]],
    [
      'b',
      'gone',
      [device('audioinput', 'a'), device('audioinput', 'b', 'Микрофон (По умолчанию)')],
    ],
    ['a', 'gone', [device('audioinput', 'a'), device('audioinput', 'b')]],
    // Before the first capture the browser only says that there is a microphone.
    ['chosen', 'chosen', [device('audioinput', '')]],
    ['default', '', []],
  ])('is "%s" when "%s" was chosen', async (expected, chosen, devices) => {
    attach(...devices);
    useSettings.getState().patch({ audioInputId: chosen });
    expect((await resolveMediaDevices()).audioInputId).toBe(expected);
  });
});

it('captures the voice with the chosen suppression, and nothing to find the device', async () => {
  const capture = vi.spyOn(mediaDevices, 'getUserMedia');
  const normal = await micConstraints();
  useSettings.getState().patch({ noiseSuppression: 'strong' });
  expect(await micConstraints()).toEqual(normal);
  useSettings.getState().patch({ noiseSuppression: 'off' });
  expect(await micConstraints()).toMatchObject({
    audio: { noiseSuppression: false, echoCancellation: true, autoGainControl: true },
    video: false,
  });
  expect(noiseSuppressionOn()).toBe(false);
  await applyAudioOutput(new Audio());
  expect(await listMediaDevices()).not.toHaveLength(0);
  expect(capture).not.toHaveBeenCalled();
});

it('plays where the user wants to hear it, and elsewhere when that has gone', async () => {
  const speakers = (await listMediaDevices()).filter(({ kind }) => kind === 'audiooutput');
  const element = new Audio();
  const { patch } = useSettings.getState();
  const chosen = speakers.at(-1)?.deviceId;
  patch({ audioOutputId: chosen });
  await applyAudioOutput(element);
  expect(element.sinkId).toBe(chosen);
  patch({ audioOutputId: 'headphones of yesterday' });
  await applyAudioOutput(element);
  expect(element.sinkId).toBe('default');
});

it('asks phones for the rear camera until another one is chosen', async () => {
  attach(device('videoinput', 'front'), device('videoinput', 'rear'));
  expect(defaultCameraFacing()).toBe('user');
  expect(await callMediaConstraints(true)).toMatchObject({
    video: { deviceId: { ideal: 'front' } },
  });

  const real = window.matchMedia.bind(window);
  vi.spyOn(window, 'matchMedia').mockImplementation(() => real('all'));
  expect(defaultCameraFacing()).toBe('environment');
  const { video } = await callMediaConstraints(true);
  expect(video).toMatchObject({ facingMode: 'environment', width: { ideal: 1280 } });
  expect(video).not.toHaveProperty('deviceId');
  useSettings.getState().patch({ videoInputId: 'front' });
  expect(await callMediaConstraints(true)).toMatchObject({
    video: { deviceId: { ideal: 'front' } },
  });
});

it('opens a device for its name only when the name is missing, and closes it', async () => {
  const capture = vi.spyOn(mediaDevices, 'getUserMedia');
  attach(device('videoinput', 'camera'), device('audioinput', '', ''));
  await nameMediaDevices('videoinput');
  expect(capture).not.toHaveBeenCalled();
  await nameMediaDevices('audiooutput');
  expect(capture).toHaveBeenCalledExactlyOnceWith({ audio: true, video: false });
  const stream = (await capture.mock.results[0]?.value) as MediaStream;
  expect(stream.getTracks().map((track) => track.readyState)).toEqual(['ended']);
  capture.mockRejectedValue(new DOMException('', 'NotAllowedError'));
  expect(await nameMediaDevices('audioinput')).toHaveLength(2);
});
