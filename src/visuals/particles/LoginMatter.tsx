/*
 * Shows the cloud of points on a canvas that is hidden from assistive technology. The effect makes
 * one matter for the canvas and hands startSurface the callbacks that drive it: resize keeps the
 * new size, and draw moves the matter's clock on before it paints with a layout for that size.
 * When `centered` changes, the old surface stops and a new cloud takes up the remembered figure.
 */
import { useEffect, useRef } from 'react';
import { fitCanvas, startSurface } from '../frames';
import { isPhoneAgent, motionLight, motionReduced } from '../motion';
import { createMatter } from './matter';
import { morphLayout } from './morph';
import '../backdrop/SpaceBackdrop.css';

/** A cloud of points that turns slowly and flows from one figure into the next. */
export function LoginMatter({ centered = false }: { centered?: boolean }) {
  const canvasRef = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const canvas = canvasRef.current;
    const context = canvas?.getContext('2d');
    if (!canvas || !context) return;
    const isPhone = isPhoneAgent();
    const isStill = motionReduced();
    const matter = createMatter(choosePointCount(isPhone), (name) => {
      canvas.dataset.form = name;
    });
    let size = { width: 1, height: 1 };
    return startSurface({
      box: canvas,
      pixelRatioCap: isPhone ? 1.25 : 1.75,
      stepCapMs: 50,
      // Read once for each run of the effect, so a cloud keeps this answer as long as it lives.
      moves: () => !isStill,
      // It rests as a figure, not on the way to one.
      isLive: matter.isFlowing,
      resize(newSize) {
        size = newSize;
        fitCanvas(canvas, context, newSize);
      },
      draw(stepMs) {
        matter.advance(stepMs / 1000);
        matter.draw(context, morphLayout(size.width, size.height, centered));
      },
    }).stop;
  }, [centered]);
  return (
    <canvas
      ref={canvasRef}
      className="space-backdrop login-matter"
      aria-hidden="true"
      tabIndex={-1}
    />
  );
}

function choosePointCount(isPhone: boolean): number {
  // The phone is asked first: it gets 1600 points even with light motion.
  if (isPhone) return 1600;
  return motionLight() ? 3200 : 6400;
}
