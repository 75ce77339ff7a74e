/*
 * Runs a canvas scene from an effect that hands its callbacks to `startSurface`. `resize` keeps
 * the latest size for `draw`, and `readColors` changes the shared `colors` object in place, so the
 * next drawn frame has the new look. The effect returns `stop` as its cleanup: another `kind` ends
 * the old surface and starts a new one with its time at 0.
 */
import { useEffect, useRef } from 'react';
import { fitCanvas, startSurface } from '../frames';
import { motionLight, motionReduced } from '../motion';
import { drawServiceScene, type SceneKind } from './draw-scene';
import './ServiceScene.css';

const SCENE_FRAME_MS = 1000 / 30;
const SCENE_DPR_CAP = 1.5;
/**
 * Checks the form only: `192, 132, 252` passes, a hex colour or an unset variable doesn't.
 */
const RGB = /^\s*\d{1,3}\s*,\s*\d{1,3}\s*,\s*\d{1,3}\s*$/;

const COLOR_VARIABLES = [
  ['accent', '--accent-rgb'],
  ['paper', '--particle-paper-rgb'],
  ['silver', '--particle-silver-rgb'],
] as const;

/** A small moving figure of glowing dots under the content of its positioned container. */
export function ServiceScene({ kind }: { kind: SceneKind }) {
  const canvasRef = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const canvas = canvasRef.current;
    const context = canvas?.getContext('2d');
    if (!canvas || !context) return;
    // These stay in use for each variable whose value fails `RGB`.
    const colors = { accent: '192,132,252', paper: '240,238,231', silver: '198,204,219' };
    let size = { width: 1, height: 1 };
    let time = 0;
    readColors(canvas, colors);
    return startSurface({
      box: canvas,
      pixelRatioCap: SCENE_DPR_CAP,
      stepCapMs: 100,
      // Each call reads the motion setting anew: about 33 ms between frames, or 67 ms with light
      // motion.
      frameIntervalMs: () => SCENE_FRAME_MS * (motionLight() ? 2 : 1),
      visibleShare: 0.08,
      moves: () => !motionReduced(),
      resize(newSize) {
        size = newSize;
        fitCanvas(canvas, context, newSize);
      },
      lookChanged: () => readColors(canvas, colors),
      draw(stepMs) {
        time += stepMs / 1000;
        const { width, height } = size;
        context.clearRect(0, 0, width, height);
        // With reduced motion a frame, for instance after a resize, shows the figure as it is at
        // time 0.
        const shownTime = motionReduced() ? 0 : time;
        drawServiceScene({ context, width, height, time: shownTime, ...colors }, kind);
      },
    }).stop;
  }, [kind]);
  return <canvas ref={canvasRef} className="service-scene" aria-hidden="true" tabIndex={-1} />;
}

/** A look whose value isn't a colour leaves the last one. */
function readColors(canvas: Element, colors: { accent: string; paper: string; silver: string }) {
  const style = getComputedStyle(canvas);
  for (const [name, variable] of COLOR_VARIABLES) {
    const value = style.getPropertyValue(variable);
    if (RGB.test(value)) colors[name] = value;
  }
}
