import { expect, it } from 'vitest';
import { screenShareQuality } from './quality';

it.each([
  [1, '1080p', 30, '1920x1080 30 4 VP8'],
  [2, 'source', 60, '1920x1080 30 4 VP8'],
  [1, '1080p', 5, '1920x1080 5 1.2 H264'],
  [2, '720p', 30, '1280x720 30 1.7 VP8'],
  [3, 'source', 30, '1280x720 30 1.7 H264'],
  [4, '1080p', 10, '1280x720 10 1.2 H264'],
  [5, '1080p', 30, '1280x720 15 0.9 H264'],
  [9, 'source', 5, '1280x720 5 0.9 H264'],
] as const)(
  'gives %i viewers of %s at %i a part of the line each',
  (viewers, resolution, frameRate, expected) => {
    const { width, height, maxBitrate, codec, ...quality } = screenShareQuality(viewers, {
      ...{ resolution, frameRate, contentHint: frameRate <= 15 ? 'detail' : 'motion' },
    });
    expect(`${width}x${height} ${quality.frameRate} ${maxBitrate / 1e6} ${codec.slice(6)}`).toBe(
      expected,
    );
  },
);
