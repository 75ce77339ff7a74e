/*
 * Ties the point figure to a canvas and to React. One effect creates the figure and the drawing
 * surface, and runs again only if the size variant or a level reader changes. The surface then
 * calls back for resizing, drawing and changes of look, while a second effect passes scene changes
 * on through refs. A new scene thus reshapes the existing figure and doesn't rebuild it.
 */
import { useEffect, useRef } from 'react';
import { fitCanvas, startSurface } from '../../../visuals/frames';
import { currentLookSnapshot } from '../../../visuals/look-snapshot';
import { motionLight, motionReduced } from '../../../visuals/motion';
import { createCallFigure, type FigureColors } from './figure';
import type { CallScene } from './scenes';

const POINTS = 420;
const POINTS_SMALL = 160;
/** Light motion: the share of the points, and of the speed. */
const LIGHT = 0.6;

interface CallStageProps {
  scene: CallScene;
  /** How loud the other one speaks, from 0 to 1. */
  readLevel: () => number;
  readMyLevel: () => number;
  small?: boolean;
}

/** The call as a cloud of gold points: its shape tells how it stands, its movement who speaks. */
export function CallStage({ scene, readLevel, readMyLevel, small = false }: CallStageProps) {
  const canvasRef = useRef<HTMLCanvasElement>(null);
  // Leads from the scene effect to the figure, which lives in the closure of the setup effect.
  const showRef = useRef<(scene: CallScene) => void>(undefined);
  // Lets the setup effect read the latest scene without depending on it. As a dependency, the
  // scene would restart the figure with each change and lose the glide between shapes.
  const sceneRef = useRef(scene);

  useEffect(() => {
    const canvas = canvasRef.current;
    const context = canvas?.getContext('2d');
    if (!canvas || !context) return;
    let figure = createCallFigure(callScenePointCount(small), sceneRef.current);
    let colors = readColors();
    let size = { width: 1, height: 1 };
    const surface = startSurface({
      box: canvas,
      pixelRatioCap: 2,
      stepCapMs: 100,
      isLive: () => true,
      moves: () => !motionReduced(),
      resize(next) {
        size = next;
        fitCanvas(canvas, context, next);
      },
      draw(stepMs) {
        const pace = motionLight() ? LIGHT : 1;
        // Milliseconds become seconds here, and light motion slows the whole figure: a step of 100
        // ms counts as 0.06 s.
        figure.advance((pace * stepMs) / 1000, { me: readMyLevel(), peer: readLevel() });
        figure.draw(context, size, colors);
      },
      lookChanged() {
        colors = readColors();
        const count = callScenePointCount(small);
        // A figure's buffers have a fixed size, so a new count needs a new figure. Otherwise the
        // old one is kept and its movement goes on unbroken.
        if (count !== figure.count) figure = createCallFigure(count, sceneRef.current);
        figure.show(sceneRef.current, motionReduced());
      },
    });
    showRef.current = (next) => {
      figure.show(next, motionReduced());
      surface.redraw();
    };
    return surface.stop;
  }, [small, readLevel, readMyLevel]);

  // Must stay below the setup effect: effects run in order, so showRef is already filled on the
  // first run.
  useEffect(() => {
    sceneRef.current = scene;
    showRef.current?.(scene);
  }, [scene]);
  return <canvas ref={canvasRef} className="call-figure" data-scene={scene} aria-hidden />;
}

function callScenePointCount(isSmall: boolean): number {
  // With light motion, 420 points become 252 and 160 become 96.
  return Math.round((isSmall ? POINTS_SMALL : POINTS) * (motionLight() ? LIGHT : 1));
}

function readColors(): FigureColors {
  const { gold, goldLight, paper, warn, black } = currentLookSnapshot().palette;
  return {
    gold: gold.css,
    goldLight: goldLight.css,
    paper: paper.css,
    warn: warn.css,
    dark: black.css,
  };
}
