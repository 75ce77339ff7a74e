import type { LookColor } from '../../../../visuals/look-snapshot';

/** What a dance is drawn on, in layout pixels. */
export interface Stage {
  readonly context: CanvasRenderingContext2D;
  readonly width: number;
  readonly height: number;
  readonly colors: DancerColors;
}

/** Each as a text for the canvas, as strong as asked. */
export type DancerColors = Readonly<Record<'gold' | 'light' | 'paper', (alpha: number) => string>>;

export function withAlpha({ rgb }: LookColor): (alpha: number) => string {
  return (alpha) => `rgba(${rgb.join(',')},${alpha})`;
}

/** Two beams that hang from the ceiling and sway. */
export function drawSpotlights(stage: Stage, beat: number, energy: number): void {
  const { context, width, height, colors } = stage;
  const strength = 0.16 * (0.5 + 0.5 * energy);
  const beams = [
    { x: 0.25 * width, color: colors.gold, tilt: 0.25 },
    { x: 0.75 * width, color: colors.light, tilt: -0.25 },
  ];
  const length = 1.15 * height;
  const spread = 4 + Math.tan(0.17) * length;
  context.save();
  context.globalCompositeOperation = 'lighter';
  for (const [index, { x, color, tilt }] of beams.entries()) {
    const sway = Math.sin((Math.PI * beat) / 4 + 2 * index) * 0.28 * (0.4 + 0.6 * energy);
    const light = context.createLinearGradient(0, 0, 0, length);
    light.addColorStop(0, color(strength));
    light.addColorStop(1, color(0));
    context.save();
    context.translate(x, -10);
    context.rotate(sway + tilt);
    context.fillStyle = light;
    context.beginPath();
    context.moveTo(-4, 0);
    context.lineTo(4, 0);
    context.lineTo(spread, length);
    context.lineTo(-spread, length);
    context.fill();
    context.restore();
  }
  context.restore();
}

export function drawFloor({ context, width, height, colors }: Stage): void {
  const light = context.createLinearGradient(0, 0.75 * height, 0, height);
  light.addColorStop(0, colors.gold(0));
  light.addColorStop(1, colors.gold(0.07));
  context.fillStyle = light;
  context.fillRect(0, 0.75 * height, width, 0.25 * height);
}
