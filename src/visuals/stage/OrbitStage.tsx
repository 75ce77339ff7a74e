/*
 * Draws a planet of dots on a 2D canvas and a disk on a WebGL canvas from one shared frame loop.
 * On mount the stage chooses its point counts, creates the disk and hands its callbacks to
 * startSurface: a resize and a change of look leave their results in variables that the next draw
 * reads. The disk may be null, because the graphics context can get lost at any time, so the
 * planet must be drawable without it.
 */
import { useEffect, useRef } from 'react';
import { fitCanvas, type SurfaceSize, startSurface } from '../frames';
import { motionLight, motionReduced } from '../motion';
import { fibonacciSphere } from '../sphere';
import { drawDotPlanet } from './dot-planet';
import { createOrbitDiskRenderer } from './orbit-disk';
import { readScenePalette } from './palette';
import './OrbitStage.css';

const FRAME_INTERVAL_MS = 1000 / 30;
const TURN_PER_S = 0.12;
/** On a smaller stage nobody sees the difference that all the points make. */
const LARGE_STAGE_PX = 720;

/** A planet of dots, and around it a disk of light. */
export function OrbitStage() {
  const stageRef = useRef<HTMLDivElement>(null);
  // The empty dependency list starts the stage once per mount, and React runs the function that
  // startStage returns when it unmounts.
  useEffect(() => (stageRef.current ? startStage(stageRef.current) : undefined), []);
  return (
    <div ref={stageRef} className="orbit-stage" aria-hidden="true">
      <canvas />
      <canvas />
    </div>
  );
}

function startStage(stage: HTMLElement): (() => void) | undefined {
  // The order in the markup decides the roles. They can't be swapped later, since a canvas that
  // has given out a 2D context gives no WebGL one.
  const [diskCanvas, planetCanvas] = stage.querySelectorAll('canvas');
  const context = planetCanvas?.getContext('2d');
  if (!diskCanvas || !planetCanvas || !context) return;

  // Decided once at the start: a stage of 1280 by 700 counts as small because its smaller side is
  // below 720, and it keeps the low counts even if it grows.
  const isLight = Math.min(stage.clientWidth, stage.clientHeight) < LARGE_STAGE_PX || motionLight();
  const points = fibonacciSphere(isLight ? 900 : 1600);
  const createDisk = () => createOrbitDiskRenderer(diskCanvas, isLight ? 9_000 : 18_000);
  let disk = createDisk();
  let palette = readScenePalette(stage);
  let size: SurfaceSize = { width: 1, height: 1, pixelRatio: 1 };
  let timeS = 0;

  const surface = startSurface({
    box: stage,
    pixelRatioCap: 1.75,
    stepCapMs: 100,
    frameIntervalMs: () => FRAME_INTERVAL_MS,
    visibleShare: 0.02,
    moves: () => !motionReduced(),
    lookChanged() {
      palette = readScenePalette(stage);
    },
    resize(newSize) {
      size = newSize;
      fitCanvas(planetCanvas, context, size);
      // Copied after fitCanvas has run, so that both canvases have the same number of pixels.
      diskCanvas.width = planetCanvas.width;
      diskCanvas.height = planetCanvas.height;
    },
    draw(stepMs) {
      timeS += stepMs / 1000;
      // Reduced motion shows the pose of second 0 but leaves the sum in timeS alone. At 0.12
      // radians a second a full turn takes about 52 seconds.
      const shownS = motionReduced() ? 0 : timeS;
      disk?.render(shownS, diskCanvas.width, diskCanvas.height, palette);
      drawDotPlanet(context, points, {
        ...size,
        angle: shownS * TURN_PER_S,
        radiusFactor: 0.32,
        hasBackdrop: disk !== null,
        palette,
      });
    },
  });

  const controller = new AbortController();
  const { signal } = controller;
  diskCanvas.addEventListener(
    'webglcontextlost',
    (event) => {
      // Else the browser never gives it back.
      event.preventDefault();
      // Kept because restore belongs to the old renderer, while disk has to be null for the
      // redraw. The timer lets the event finish first: only then does preventDefault count and may
      // the context be asked for.
      const lost = disk;
      disk = null;
      surface.redraw();
      setTimeout(() => signal.aborted || lost?.restore());
    },
    { signal },
  );
  diskCanvas.addEventListener(
    'webglcontextrestored',
    () => {
      // Nothing of the old program and buffer outlives the loss, so the whole renderer is built
      // anew.
      disk = createDisk();
      surface.redraw();
    },
    { signal },
  );

  return () => {
    // Comes first: dispose gives the context up on purpose, and a handler still listening would
    // take that for an accident and ask for it back.
    controller.abort();
    surface.stop();
    disk?.dispose();
  };
}
