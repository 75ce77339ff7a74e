/*
 * Replaces the page's `getDisplayMedia` with one that asks the host and then streams a canvas
 * showing the picture it got. `show` takes the video track from that canvas and adds a tone if the
 * picture comes with sound. When the host answers null, the page sees a denied permission.
 */
import type { DisplayPicture, DisplayRequest } from './messages';

interface Canvas {
  width: number;
  height: number;
  getContext(kind: '2d'): { drawImage(picture: Picture, x: number, y: number): void };
  captureStream(): { getVideoTracks(): { readyState: string }[]; addTrack(track: Track): void };
}
interface Picture {
  src: string;
  width: number;
  height: number;
  decode(): Promise<void>;
}
type Track = { readonly kind: 'audio' };
interface Node {
  connect(other: Node): void;
}
declare const AudioContext: new () => {
  createOscillator(): Node & { start(): void };
  createMediaStreamDestination(): Node & { stream: { getAudioTracks(): Track[] } };
};
declare const document: { createElement(name: 'canvas'): Canvas };
declare const Image: new () => Picture;
declare const MediaDevices: { prototype: object } | undefined;
declare const navigator: { userActivation: { isActive: boolean } };

const REPAINT_MS = 100;

/** From now on the host decides what the page may show of the computer, as in Electron. */
export function handOverDisplayCapture(
  ask: (wanted: DisplayRequest) => Promise<DisplayPicture | null>,
): void {
  // Pages without a secure address have none.
  if (typeof MediaDevices === 'undefined') return;
  // Set on the prototype, so the page's existing `navigator.mediaDevices` has it too.
  Object.assign(MediaDevices.prototype, {
    async getDisplayMedia({
      video = true,
      audio = false,
    }: {
      video?: unknown;
      audio?: unknown;
    } = {}) {
      // Constraints shrink to yes or no: a call without arguments asks for video and no sound. The
      // user's activation is read before any waiting, because it expires.
      const picture = await ask({
        videoRequested: Boolean(video),
        audioRequested: Boolean(audio),
        userGesture: navigator.userActivation.isActive,
      });
      if (!picture) throw new DOMException('Permission denied', 'NotAllowedError');
      return show(picture);
    },
  });
}

async function show({ url, hasSound }: DisplayPicture) {
  const picture = new Image();
  picture.src = url;
  // Until the picture is decoded it has no dependable size for the canvas and nothing to draw.
  await picture.decode();
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width: picture.width, height: picture.height });
  const context = canvas.getContext('2d');
  const stream = canvas.captureStream();
  const [track] = stream.getVideoTracks();
  const paint = () => context.drawImage(picture, 0, 0);
  paint();
  // Only what is painted is sent, and whoever comes later wants to see it, too.
  const timer = setInterval(() => {
    // A track that the page has stopped is no longer 'live'. The next tick then ends the timer,
    // which would otherwise repaint for as long as the page exists.
    if (track?.readyState === 'live') paint();
    else clearInterval(timer);
  }, REPAINT_MS);
  if (hasSound) for (const tone of playTone()) stream.addTrack(tone);
  return stream;
}

/** The computer plays nothing else. */
function playTone(): Track[] {
  const context = new AudioContext();
  const [tone, output] = [context.createOscillator(), context.createMediaStreamDestination()];
  // The tone goes into a stream and not to the speakers, so it is heard only where that stream is
  // played.
  tone.connect(output);
  tone.start();
  return output.stream.getAudioTracks();
}
