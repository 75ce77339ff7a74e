import { startSurface } from '../../../visuals/frames';
import { motionReduced } from '../../../visuals/motion';

const WIDTH = 24;
const HEIGHT = 14;
const FRAME_MS = 200;
/** So much of each picture: the light follows the film softly. */
const SHARE = 0.25;

/** Lights the dark around the picture with the colours that it has. Gives the end of that. */
export function lightUp(canvas: HTMLCanvasElement, video: HTMLVideoElement): () => void {
  const context = canvas.getContext('2d');
  Object.assign(canvas, { width: WIDTH, height: HEIGHT });
  const surface = startSurface({
    ...{ box: canvas, pixelRatioCap: 1, stepCapMs: FRAME_MS },
    frameIntervalMs: () => FRAME_MS,
    isLive: () => !video.paused,
    moves: () => !motionReduced(),
    resize: () => {},
    draw() {
      if (!context || motionReduced() || video.readyState < video.HAVE_CURRENT_DATA) return;
      context.globalAlpha = SHARE;
      context.drawImage(video, 0, 0, WIDTH, HEIGHT);
    },
  });
  return surface.stop;
}
