import { detectPlatform, isMobileShell } from '../../platform/detect';
import { useSettings } from '../../platform/settings';
import { resolveMediaDevices } from './devices';

const CALL_PICTURE = { width: { ideal: 1280 }, height: { ideal: 720 } };

/** What to capture when only the voice is wanted. */
export async function micConstraints(): Promise<MediaStreamConstraints> {
  return callMediaConstraints(false);
}

/** What to capture for a call. The devices are wished for, so another one stands in for them. */
export async function callMediaConstraints(video: boolean): Promise<MediaStreamConstraints> {
  const audio = {
    echoCancellation: true,
    autoGainControl: true,
    noiseSuppression: noiseSuppressionOn(),
  };
  const rearCamera = { ...CALL_PICTURE, facingMode: 'environment' };
  // The system chooses there, by what is plugged in.
  if (detectPlatform() === 'android') return { audio, video: video && rearCamera };

  const { audioInputId, videoInputId } = await resolveMediaDevices();
  const chosenCamera = { ...CALL_PICTURE, deviceId: { ideal: videoInputId } };
  const isUnchosen = ['', 'default'].includes(useSettings.getState().videoInputId);
  return {
    audio: { ...audio, deviceId: { ideal: audioInputId } },
    video: video && (isPhoneLikeWeb() && isUnchosen ? rearCamera : chosenCamera),
  };
}

export function noiseSuppressionOn(): boolean {
  return useSettings.getState().noiseSuppression !== 'off';
}

/** The camera that a device begins with: phones show what is in front of their owner. */
export function defaultCameraFacing(): 'user' | 'environment' {
  return detectPlatform() === 'android' || isPhoneLikeWeb() ? 'environment' : 'user';
}

function isPhoneLikeWeb(): boolean {
  const isTouched = matchMedia('(pointer: coarse)').matches;
  return isMobileShell() && detectPlatform() !== 'desktop' && isTouched;
}
