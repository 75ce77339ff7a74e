import type { ScanAnswer } from './scan-worker';

/** Looks at what plays until there is a QR code in it. Fails with the signal's reason. */
export async function scanCode(video: HTMLVideoElement, signal: AbortSignal): Promise<string> {
  const worker = new Worker(new URL('./scan-worker.ts', import.meta.url), { type: 'module' });
  try {
    for (;;) {
      await nextFrame();
      signal.throwIfAborted();
      if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) continue;
      const frame = await createImageBitmap(video);
      const answer = new Promise<ScanAnswer>((resolve, reject) => {
        worker.onmessage = ({ data }) => resolve(data);
        worker.onerror = ({ message }) => reject(new Error(message));
      });
      worker.postMessage(frame, [frame]);
      const text = await answer;
      signal.throwIfAborted();
      if (text !== null) return text;
    }
  } finally {
    worker.terminate();
  }
}

/** Nobody holds a code in front of a window that isn't seen. */
function nextFrame(): Promise<unknown> {
  return new Promise((resolve) => requestAnimationFrame(resolve));
}
