/*
 * Lets the dots of a word fly from random places to their own, one after another, and then
 * twinkle. A resize lays the word out and scatters it, and the frames drawn by startSurface read
 * those dots. The clock starts with the effect and not with the layout, so a resize after the
 * flight shows the word in place at once.
 */
import { useEffect, useRef } from 'react';
import { fitCanvas, startSurface } from '../frames';
import { motionOff, systemReducesMotion } from '../motion';
import { type Dot, layoutDotTitle } from './dot-font';
import './DotTitle.css';

const FLIGHT_MS = 700;
/**
 * Each dot sets off this much after the one before it: the eleventh waits 80 ms.
 */
const DELAY_MS = 8;
const TWINKLE_MS = 420;

interface FlyingDot {
  from: Dot;
  to: Dot;
  delayMs: number;
}

/** A short word of glowing dots that fly to their places and then twinkle. */
export function DotTitle({ text, compact = false }: { text: string; compact?: boolean }) {
  const canvasRef = useRef<HTMLCanvasElement>(null);
  // A new text or size runs the effect again, which stops the old surface and starts the flight
  // from the beginning.
  useEffect(() => {
    const canvas = canvasRef.current;
    const context = canvas?.getContext('2d');
    if (!canvas || !context) return;
    const startMs = performance.now();
    const radius = compact ? 1.6 : 2.1;
    let size = { width: 1, height: 1 };
    let dots: FlyingDot[] = [];
    let twinklingMs = 0;
    return startSurface({
      box: canvas,
      pixelRatioCap: 2,
      stepCapMs: 50,
      moves: () => !motionOff(),
      // Until the word can be read.
      isLive: () => performance.now() - startMs < FLIGHT_MS + DELAY_MS * dots.length,
      resize(newSize) {
        size = newSize;
        fitCanvas(canvas, context, newSize);
        dots = scatter(layoutDotTitle(text, newSize.width, newSize.height), newSize);
      },
      draw(stepMs, nowMs) {
        twinklingMs += stepMs;
        const hasArrived = motionOff() || systemReducesMotion();
        context.clearRect(0, 0, size.width, size.height);
        // An infinite time puts every dot at its goal, whatever its delay.
        const elapsedMs = hasArrived ? Number.POSITIVE_INFINITY : nowMs - startMs;
        for (const dot of dots) drawDot(context, dot, radius, elapsedMs, twinklingMs);
      },
    }).stop;
  }, [text, compact]);
  return (
    <canvas
      ref={canvasRef}
      className={compact ? 'dot-title compact' : 'dot-title'}
      role="img"
      aria-label={text}
    />
  );
}

/**
 * A start lies up to 0.45 of the width and 0.6 of the height away from its goal, so some dots come
 * from outside the box.
 */
function scatter(places: readonly Dot[], { width, height }: { width: number; height: number }) {
  return places.map((to, index) => ({
    from: {
      x: to.x + (Math.random() - 0.5) * 0.9 * width,
      y: to.y + (Math.random() - 0.5) * 1.2 * height,
    },
    to,
    delayMs: DELAY_MS * index,
  }));
}

function drawDot(
  context: CanvasRenderingContext2D,
  { from, to, delayMs }: FlyingDot,
  radius: number,
  elapsedMs: number,
  twinklingMs: number,
) {
  // Stays at 0 until the dot's delay is over. With a delay of 80 ms, 430 ms give 0.5, and the
  // easing below makes that 0.75 of the way: fast at first, slow on arrival.
  const progress = Math.min(1, Math.max(0, (elapsedMs - delayMs) / FLIGHT_MS));
  const way = 1 - (1 - progress) ** 2;
  // Runs between 0.5 and 1, for an opacity from 0.75 to 0.95. The place in the phase keeps the
  // columns from twinkling in step.
  const twinkle = 0.75 + 0.25 * Math.sin(twinklingMs / TWINKLE_MS + to.x);
  context.fillStyle = `rgba(233, 236, 244, ${0.55 + 0.4 * twinkle})`;
  context.beginPath();
  context.arc(
    from.x + (to.x - from.x) * way,
    from.y + (to.y - from.y) * way,
    radius,
    0,
    2 * Math.PI,
  );
  context.fill();
}
