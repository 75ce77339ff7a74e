import type { ScreenShareChoice } from '../../calls/ui/screen/screen-mode';

export interface ScreenQuality {
  width: number;
  height: number;
  frameRate: number;
  /** Of the picture, for each viewer. */
  maxBitrate: number;
  codec: 'video/VP8' | 'video/H264';
}

const LARGE = { width: 1920, height: 1080 };
const SMALL = { width: 1280, height: 720 };
/** A picture that moves so little needs no more. */
const CALM_RATE = 15;
const CALM_BITRATE = 1_200_000;

/**
 * How good a shown screen is. Each viewer gets it on a connection and from an encoder of his own, so line and
 * processor divide. What moves flows better in VP8, whose encoders wait for each other: four of them take
 * more than two cores. H.264 keeps text sharp that is sent a few times a second.
 */
export function screenShareQuality(
  viewers: number,
  {
    resolution,
    frameRate,
    contentHint,
  }: Pick<ScreenShareChoice, 'resolution' | 'frameRate' | 'contentHint'>,
): ScreenQuality {
  const codec = contentHint === 'motion' && viewers <= 2 ? 'video/VP8' : 'video/H264';
  if (viewers >= 5) {
    return { ...SMALL, frameRate: Math.min(frameRate, 15), maxBitrate: 900_000, codec };
  }
  const isLarge = viewers <= 2 && resolution !== '720p';
  const most = isLarge ? 4_000_000 : 1_700_000;
  return {
    ...(isLarge ? LARGE : SMALL),
    frameRate: Math.min(frameRate, 30),
    maxBitrate: frameRate <= CALM_RATE ? CALM_BITRATE : most,
    codec,
  };
}
