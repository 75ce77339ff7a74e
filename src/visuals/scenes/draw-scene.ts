/*
 * Looks up a figure by its kind and draws it over rising dots that all scenes share. The table's
 * keys are also the `SceneKind` type, so a new entry is at once an allowed kind.
 */
import { drawGraphScene, drawLedgerScene, drawPulseScene, drawWavesScene } from './flat-scenes';
import { fract, type SceneFrame, sceneDot } from './frame';
import { drawGridScene, drawNodesScene, drawOrbitsScene, drawRingsScene } from './sphere-scenes';

const FIGURES = {
  waves: drawWavesScene,
  orbits: drawOrbitsScene,
  rings: drawRingsScene,
  graph: drawGraphScene,
  ledger: drawLedgerScene,
  pulse: drawPulseScene,
  nodes: drawNodesScene,
  grid: drawGridScene,
};

export type SceneKind = keyof typeof FIGURES;

/** Draws one frame: a few rising dots, and the scene's figure right of the middle. */
export function drawServiceScene(frame: SceneFrame, kind: SceneKind): void {
  drawRisingDots(frame);
  FIGURES[kind](frame);
}

function drawRisingDots(frame: SceneFrame) {
  for (let index = 0; index < 22; index++) {
    const speed = index % 3;
    // Fixed multiples of the index scatter the dots without chance, so the same time gives the
    // same picture. The slowest dots take 250 seconds to rise, the fastest 125.
    const risen = fract(0.618033 * index + frame.time * (0.004 + 0.002 * speed));
    const x = frame.width * fract(0.754877 * index);
    // The sine is 0 at the bottom and the top, which hides the jump when `risen` wraps.
    const alpha = Math.sin(Math.PI * risen) * 0.22;
    sceneDot(frame, x, frame.height * (1 - risen), 0.6 + 0.2 * speed, frame.silver, alpha);
  }
}
