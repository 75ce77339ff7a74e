import type { SenderLimits } from '../../media/peer/engine';
import { detectPlatform } from '../../platform/detect';

/** With so many others a picture is small on their screens anyway. */
const MANY = 4;

interface CameraSize {
  camera: MediaTrackConstraints;
  limits: SenderLimits;
}

const LARGE = sizeOf(1280, 720, 24, 1_000_000);
const SMALL = sizeOf(640, 360, 15, 300_000);

/** For so many others, each of whom gets it on a connection of his own. */
export function cameraSizeFor(others: number): CameraSize {
  return others < MANY && detectPlatform() !== 'android' ? LARGE : SMALL;
}

function sizeOf(width: number, height: number, perSecond: number, maxBitrate: number): CameraSize {
  return {
    camera: {
      width: { ideal: width },
      height: { ideal: height },
      frameRate: { ideal: perSecond, max: perSecond },
    },
    limits: { priority: 'low', maxBitrate, degradationPreference: 'balanced' },
  };
}
