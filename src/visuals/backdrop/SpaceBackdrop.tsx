import { useEffect, useRef } from 'react';
import { fitCanvas, startSurface } from '../frames';
import { isPhoneAgent, motionReduced } from '../motion';
import { type BackdropMode, createBackdrop } from './backdrop';
import './SpaceBackdrop.css';

interface SpaceBackdropProps {
  density?: number;
  mode?: BackdropMode;
  planet?: boolean;
}

/** A moving piece of night sky under the content of its positioned container. */
export function SpaceBackdrop({ density = 1, mode = 'stars', planet = false }: SpaceBackdropProps) {
  const canvasRef = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const canvas = canvasRef.current;
    const context = canvas?.getContext('2d');
    if (!canvas || !context) return;
    const isPhone = isPhoneAgent();
    const backdrop = createBackdrop({ density, mode, planet, isPhone });
    let size = { width: 1, height: 1 };
    return startSurface({
      box: canvas,
      pixelRatioCap: isPhone ? 1.25 : 2,
      stepCapMs: 50,
      moves: () => !motionReduced(),
      resize(newSize) {
        size = newSize;
        fitCanvas(canvas, context, newSize);
        backdrop.resize(newSize.width, newSize.height);
      },
      draw(stepMs) {
        const sky = { ...size, context, isPhone, isStill: motionReduced() };
        backdrop.draw(sky, stepMs / 1000);
      },
    }).stop;
  }, [density, mode, planet]);
  return <canvas ref={canvasRef} className="space-backdrop" aria-hidden="true" tabIndex={-1} />;
}
