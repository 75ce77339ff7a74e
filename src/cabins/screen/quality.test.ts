import { expect, it } from 'vitest';
import { screenShareQuality } from './quality';

it.each([
  [1, '1080p', 30, '1920x1080 30 4'],
  [2, 'source', 60, '1920x1080 30 4'],
  [1, '1080p', 5, '1920x1080 5 1.2'],
  [2, '720p', 30, '1280x720 30 1.7'],
  [3, 'source', 30, '1280x720 30 1.7'],
  [4, '1080p', 10, '1280x720 10 1.2'],
  [5, '1080p', 30, '1280x720 15 0.9'],
  [9, 'source', 5, '1280x720 5 0.9'],
] as const)(
  'gives %i viewers of %s at %i a part of the line each',
  (viewers, resolution, frameRate, expected) => {
    const { width, height, maxBitrate, ...quality } = screenShareQuality(viewers, {
      ...{ resolution, frameRate },
    });
    expect(`${width}x${height} ${quality.frameRate} ${maxBitrate / 1e6}`).toBe(expected);
  },
);
