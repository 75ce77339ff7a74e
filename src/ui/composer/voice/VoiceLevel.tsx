import { useEffect, useRef } from 'react';
import { measureLevel } from '../../../media/peer/level';
import { fitCanvas, startSurface } from '../../../visuals/frames';

const BAR_MS = 60;
const BAR_PX = 3;
const GAP_PX = 2;

interface VoiceLevelProps {
  stream: MediaStream;
  /** From 0 to 1, with every frame. */
  onLevel: (level: number) => void;
}

/** What the microphone hears, as a row of bars that the newest one pushes away. */
export function VoiceLevel({ stream, onLevel }: VoiceLevelProps) {
  const canvasRef = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const canvas = canvasRef.current;
    const context = canvas?.getContext('2d');
    const box = canvas?.parentElement;
    if (!canvas || !context || !box) return;
    const meter = measureLevel(stream);
    let size = { width: 1, height: 1 };
    let bars: number[] = [0];
    let ageMs = 0;
    const surface = startSurface({
      box,
      pixelRatioCap: 2,
      stepCapMs: 500,
      isLive: () => true,
      moves: () => stream.active,
      resize(next) {
        size = next;
        fitCanvas(canvas, context, next);
      },
      draw(stepMs) {
        const level = meter.read();
        onLevel(level);
        for (ageMs += stepMs; ageMs >= BAR_MS; ageMs -= BAR_MS) bars.push(0);
        bars.push(Math.max(level, bars.pop() ?? 0));
        bars = bars.slice(-Math.ceil(size.width / (BAR_PX + GAP_PX)) - 1);
        context.fillStyle = getComputedStyle(canvas).color;
        drawBars(context, bars, { ...size, shift: ageMs / BAR_MS });
      },
    });
    return () => {
      surface.stop();
      meter.stop();
    };
  }, [stream, onLevel]);
  return (
    <div className="voice-level">
      <canvas ref={canvasRef} aria-hidden />
    </div>
  );
}

/** Draws the newest bar at the right end; `shift` is the share of the way to its next place. */
function drawBars(
  context: CanvasRenderingContext2D,
  bars: readonly number[],
  { width, height, shift }: { width: number; height: number; shift: number },
): void {
  context.clearRect(0, 0, width, height);
  context.beginPath();
  bars.toReversed().forEach((level, at) => {
    const x = width - (at + shift) * (BAR_PX + GAP_PX);
    const length = BAR_PX + level * (height - BAR_PX);
    context.roundRect(x, (height - length) / 2, BAR_PX, length, BAR_PX / 2);
  });
  context.fill();
}
