import { afterEach, expect, it, vi } from 'vitest';
import { useSettings } from '../../platform/settings';
import { cycleCallRoute, registerCallSink, startCallAudio, stopCallAudio } from './call-audio';
import { useCallRoute } from './state';

const SYSTEM = output('default', 'Default');
const SPEAKERS = output('speakers', 'Встроенные динамики');
const HEADSET = output('headset', 'AirPods');
const USB = output('usb', 'USB Audio');

const release: (() => void)[] = [];

afterEach(async () => {
  await stopCallAudio('call');
  for (const end of release.splice(0)) end();
  vi.restoreAllMocks();
  useSettings.setState({ audioOutputId: 'default' });
});

it('plays on a headset as soon as there is one, until the user wants the loudspeaker', async () => {
  const playsOn = await startCall(SPEAKERS);
  expect(playsOn()).toBe('default');
  plug(SPEAKERS, USB, HEADSET);
  await vi.waitFor(() => expect(playsOn()).toBe('headset'));
  await cycleCallRoute();
  expect(playsOn()).toBe('default');
  // Another one comes, and the user has chosen.
  plug(SPEAKERS, USB);
  plug(SPEAKERS, USB, HEADSET);
  await vi.waitFor(() => expect(useCallRoute.getState()).toMatchObject({ headset: 'bt' }));
  expect(playsOn()).toBe('default');
  await cycleCallRoute();
  expect(playsOn()).toBe('headset');
});

it('begins on the device of the settings, also beside a headset', async () => {
  useSettings.setState({ audioOutputId: 'speakers' });
  const playsOn = await startCall(HEADSET, SPEAKERS);
  expect(playsOn()).toBe('speakers');
  await cycleCallRoute();
  expect(playsOn()).toBe('headset');
});

async function startCall(...devices: MediaDeviceInfo[]): Promise<() => string | undefined> {
  plug(...devices);
  const sink = new Audio();
  const choose = vi.spyOn(sink, 'setSinkId').mockResolvedValue();
  release.push(registerCallSink(sink));
  await startCallAudio('call');
  return () => choose.mock.lastCall?.[0];
}

function plug(...devices: MediaDeviceInfo[]): void {
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue([SYSTEM, ...devices]);
  navigator.mediaDevices.dispatchEvent(new Event('devicechange'));
}

function output(deviceId: string, label: string): MediaDeviceInfo {
  const device = { deviceId, label, kind: 'audiooutput' as const, groupId: '' };
  return { ...device, toJSON: () => device };
}
