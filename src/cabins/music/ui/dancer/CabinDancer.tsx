import { useEffect, useEffectEvent, useRef } from 'react';
import { fitCanvas, startSurface } from '../../../../visuals/frames';
import { currentLookSnapshot } from '../../../../visuals/look-snapshot';
import { motionReduced } from '../../../../visuals/motion';
import { drawRobot } from './draw-robot';
import { dancerPose } from './pose';
import { Smoke } from './smoke';
import { drawFloor, drawSpotlights, type Stage, withAlpha } from './stage';
import './CabinDancer.css';

const BEATS_PER_MINUTE = 122;
const FRAME_MS = 1000 / 30;
const STILL = dancerPose(0.35, 0.4);
/** It never stands quite still while there is something to hear. */
const LEAST_ENERGY = 0.25;

/** The robot of the cabin dances in its round window; with 1 as hard as it can. */
export function CabinDancer({ intensity }: { intensity: number }) {
  const canvasRef = useRef<HTMLCanvasElement>(null);
  const readIntensity = useEffectEvent(() => Math.min(1, Math.max(0, intensity)));
  useEffect(() => {
    const canvas = canvasRef.current;
    const context = canvas?.getContext('2d');
    if (!canvas || !context) return;
    return startDance(canvas, context, () => readIntensity());
  }, []);
  return <canvas ref={canvasRef} className="cabin-dancer" aria-hidden="true" tabIndex={-1} />;
}

function startDance(
  canvas: HTMLCanvasElement,
  context: CanvasRenderingContext2D,
  readIntensity: () => number,
): () => void {
  const smoke = new Smoke();
  let stage: Stage = { context, width: 1, height: 1, colors: readColors() };
  let beat = 0;
  return startSurface({
    box: canvas,
    pixelRatioCap: 1.5,
    stepCapMs: 64,
    frameIntervalMs: () => FRAME_MS,
    visibleShare: 0.08,
    moves: () => !motionReduced(),
    resize(size) {
      stage = { ...stage, width: size.width, height: size.height };
      fitCanvas(canvas, context, size);
    },
    lookChanged() {
      stage = { ...stage, colors: readColors() };
      smoke.repaint();
    },
    draw(stepMs) {
      const isStill = motionReduced();
      const { motionScale } = currentLookSnapshot();
      const energy = isStill ? 0 : readIntensity() * motionScale;
      const before = Math.floor(beat);
      beat += (stepMs / 60_000) * BEATS_PER_MINUTE;
      const isEvenBeat = Math.floor(beat) !== before && Math.floor(beat) % 2 === 0;
      if (energy > 0.5 && isEvenBeat) smoke.burst(stage);
      if (!isStill) smoke.move(stage, stepMs, motionScale);
      context.clearRect(0, 0, stage.width, stage.height);
      drawSpotlights(stage, beat, energy);
      smoke.draw(stage, false);
      drawRobot(stage, isStill ? STILL : dancerPose(beat, Math.max(LEAST_ENERGY, energy)), beat);
      smoke.draw(stage, true);
      drawFloor(stage);
    },
  }).stop;
}

function readColors() {
  const { gold, goldLight, paper } = currentLookSnapshot().palette;
  return { gold: withAlpha(gold), light: withAlpha(goldLight), paper: withAlpha(paper) };
}
