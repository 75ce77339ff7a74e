import { detectPlatform } from '../../platform/detect';
import { appLog } from '../../platform/log';
import { useSettings } from '../../platform/settings';

/** The system's own choice. */
const DEFAULT_ID = 'default';
/** What some systems call the device that is meant for talking. */
const COMMUNICATIONS_ID = 'communications';
const DEFAULT_LABEL = /default|по умолчанию/i;

/** Where to capture from, and where to play. */
export interface ResolvedDevices {
  audioInputId: string;
  audioOutputId: string;
  videoInputId: string;
}

/**
 * The devices of this machine. It captures nothing, so before the first capture the browser may
 * keep their names and ids to itself.
 */
export async function listMediaDevices(): Promise<MediaDeviceInfo[]> {
  // Pages that aren't safe have none.
  return (await navigator.mediaDevices?.enumerateDevices()) ?? [];
}

/**
 * The same with the names of one kind, for which it opens such a device for a moment when it has
 * to. Only for somebody who wants to choose.
 */
export async function nameMediaDevices(kind: MediaDeviceKind): Promise<MediaDeviceInfo[]> {
  const devices = await listMediaDevices();
  // The names of speakers come with the microphone's.
  const input = kind === 'videoinput' ? kind : 'audioinput';
  const hasNames = devices.some((device) => device.kind === input && device.label);
  if (hasNames || detectPlatform() === 'android') return devices;
  try {
    const isVideo = input === 'videoinput';
    const stream = await navigator.mediaDevices.getUserMedia({ audio: !isVideo, video: isVideo });
    // They are named as long as something is captured, in some browsers no longer.
    const named = await listMediaDevices().finally(() => {
      for (const track of stream.getTracks()) track.stop();
    });
    return named;
  } catch (error) {
    appLog.info('media', 'devices stay without names', error);
    return devices;
  }
}

/** The devices that the user has chosen, or what stands in for those that aren't there. */
export async function resolveMediaDevices(): Promise<ResolvedDevices> {
  const devices = await listMediaDevices();
  const { audioInputId, audioOutputId, videoInputId } = useSettings.getState();
  return {
    audioInputId: resolveDevice(devices, 'audioinput', audioInputId),
    audioOutputId: resolveDevice(devices, 'audiooutput', audioOutputId),
    videoInputId: resolveDevice(devices, 'videoinput', videoInputId),
  };
}

/** Lets an element play where the user wants to hear it. */
export async function applyAudioOutput(element?: HTMLMediaElement | null): Promise<void> {
  if (!element || !('setSinkId' in element)) return;
  try {
    const { audioOutputId } = await resolveMediaDevices();
    await element.setSinkId(audioOutputId);
    appLog.info('media', '[media] audio output sink →', audioOutputId);
  } catch {
    await element.setSinkId(DEFAULT_ID).catch((error) => {
      appLog.warn('media', '[media] setSinkId failed', error);
    });
  }
}

function resolveDevice(devices: MediaDeviceInfo[], kind: MediaDeviceKind, chosen: string): string {
  // One without an id says only that there is something: then the choice may well be there.
  const known = devices.filter((device) => device.kind === kind && device.deviceId);
  if (known.length === 0) return chosen || DEFAULT_ID;
  const has = (id: string) => known.some(({ deviceId }) => deviceId === id);
  if (has(chosen)) return chosen;
  if (has(DEFAULT_ID)) return DEFAULT_ID;
  if (kind === 'audioinput' && has(COMMUNICATIONS_ID)) return COMMUNICATIONS_ID;
  const [first] = known;
  return (known.find(({ label }) => DEFAULT_LABEL.test(label)) ?? first)?.deviceId || DEFAULT_ID;
}
