import { type MorphLayout, nextShape, pickRandomShape } from './morph';
import { createPointPainter } from './paint-points';
import { fillParticleShape, PARTICLE_SHAPES } from './shapes';

const MORPH_HOLD_S = 5.4;
const MORPH_BLEND_S = 1.15;
const FIRST_YAW = 0.4;
const YAW_PER_S = 0.16;
const PITCH = 0.28;
const SHAPE_KEY = 'orvanta-login-form';

/**
 * A cloud that holds a figure, flows into the next one, and so on round the list. The window
 * remembers the figure, so another cloud takes up where this one was. `onShape` hears each name.
 */
export function createMatter(count: number, onShape: (name: string) => void) {
  let current = new Float32Array(3 * count);
  let target = new Float32Array(3 * count);
  const blended = new Float32Array(3 * count);
  const drawMatterPoints = createPointPainter(count);
  let shape = recallShape();
  let yaw = FIRST_YAW;
  let clockS = 0;
  let isFlowing = false;

  const shapeName = () => PARTICLE_SHAPES[shape] ?? PARTICLE_SHAPES[0];
  fillParticleShape(current, count, shapeName());
  onShape(shapeName());

  return {
    isFlowing: () => isFlowing,

    advance(stepS: number): void {
      yaw += YAW_PER_S * stepS;
      clockS += stepS;
      if (!isFlowing && clockS >= MORPH_HOLD_S) {
        isFlowing = true;
        clockS = 0;
        shape = nextShape(shape);
        rememberShape(shape);
        fillParticleShape(target, count, shapeName());
      } else if (isFlowing && clockS >= MORPH_BLEND_S) {
        isFlowing = false;
        clockS = 0;
        [current, target] = [target, current];
        onShape(shapeName());
      }
    },

    draw(context: CanvasRenderingContext2D, layout: MorphLayout): void {
      if (isFlowing) blend(blended, current, target, morphEase(clockS / MORPH_BLEND_S));
      drawMatterPoints(context, isFlowing ? blended : current, yaw, PITCH, layout);
    },
  };
}

/** Slow at both ends, so a figure neither starts nor arrives with a jerk. */
function morphEase(x: number): number {
  return x * x * x * (x * (6 * x - 15) + 10);
}

function blend(into: Float32Array, from: Float32Array, to: Float32Array, share: number) {
  for (let index = 0; index < into.length; index++) {
    const start = from[index] ?? 0;
    into[index] = start + ((to[index] ?? 0) - start) * share;
  }
}

function recallShape(): number {
  try {
    const stored = sessionStorage.getItem(SHAPE_KEY) ?? '';
    if (/^\d+$/.test(stored) && Number(stored) < PARTICLE_SHAPES.length) return Number(stored);
  } catch {
    // Without storage every cloud begins anywhere.
  }
  const shape = pickRandomShape();
  rememberShape(shape);
  return shape;
}

function rememberShape(shape: number) {
  try {
    sessionStorage.setItem(SHAPE_KEY, String(shape));
  } catch {
    // As above.
  }
}
