import type { ScreenResolution, ScreenShareChoice } from '../../calls/ui/screen/screen-mode';

export interface ScreenQuality {
  width: number;
  height: number;
  frameRate: number;
  /** Of the picture, for each viewer. */
  maxBitrate: number;
}

const LARGE = { width: 1920, height: 1080 };
const SMALL = { width: 1280, height: 720 };
/** A picture that moves so little needs no more. */
const CALM_RATE = 15;
const CALM_BITRATE = 1_200_000;

/** How good a shown screen is: each viewer gets it on a connection of his own, so the line divides. */
export function screenShareQuality(
  viewers: number,
  {
    resolution,
    frameRate,
  }: Pick<ScreenShareChoice, 'frameRate'> & { resolution: ScreenResolution },
): ScreenQuality {
  if (viewers >= 5) {
    return { ...SMALL, frameRate: Math.min(frameRate, 15), maxBitrate: 900_000 };
  }
  const isLarge = viewers <= 2 && resolution !== '720p';
  const most = isLarge ? 4_000_000 : 1_700_000;
  return {
    ...(isLarge ? LARGE : SMALL),
    frameRate: Math.min(frameRate, 30),
    maxBitrate: frameRate <= CALM_RATE ? CALM_BITRATE : most,
  };
}
