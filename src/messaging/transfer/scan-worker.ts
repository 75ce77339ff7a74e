// Runs in a worker of its own: looking for a code takes longer than the page has between two frames.
import decodeQR from 'qr/decode.js';

/** Few frames are looked at thoroughly rather than many in passing. */
const LIMIT_MS = 60;

export type ScanAnswer = string | null;

self.addEventListener('message', ({ data: frame }: MessageEvent<ImageBitmap>) => {
  self.postMessage(readCode(frame) satisfies ScanAnswer);
});

function readCode(frame: ImageBitmap): ScanAnswer {
  const { width, height } = frame;
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d', { willReadFrequently: true });
  context?.drawImage(frame, 0, 0);
  frame.close();
  if (!context) return null;
  try {
    return decodeQR(context.getImageData(0, 0, width, height), { timeLimit: LIMIT_MS });
  } catch {
    // There is none in this frame.
    return null;
  }
}
