import type { DancerPose } from './pose';
import type { DancerColors, Stage } from './stage';

const BODY = 'rgba(14, 16, 22, 0.92)';
const LINE = 1;

/** Where its hips are over the floor, and how large one of its units is. */
function placeOf({ width, height }: Stage, { hipX, hipY }: DancerPose) {
  const unit = Math.min(height / 165, width / 110);
  return { unit, x: 0.5 * width + unit * hipX, y: 0.88 * height - unit * (54 - hipY) };
}

export function drawRobot(stage: Stage, pose: DancerPose, beat: number): void {
  const { context, colors } = stage;
  const { unit, x, y } = placeOf(stage, pose);
  context.save();
  context.translate(x, y);
  context.scale(unit, unit);
  context.lineWidth = LINE;
  context.lineJoin = 'round';
  context.fillStyle = BODY;
  context.strokeStyle = colors.gold(0.85);
  light(context, colors.gold(0.55 * pose.glow), 14);
  drawArm(context, 13.5, pose.rightArm);
  drawLeg(context, -7, pose.leftLeg);
  drawLeg(context, 7, pose.rightLeg);
  within(context, 0, 0, pose.lean, () => drawTorso(context, colors, pose, beat));
  within(context, 0, -40, pose.head, () => drawHead(context, colors, pose));
  drawArm(context, -13.5, pose.leftArm);
  context.restore();
}

function drawTorso(
  context: CanvasRenderingContext2D,
  colors: DancerColors,
  { glow }: DancerPose,
  beat: number,
): void {
  box(context, -11, -4, 22, 9, 3);
  box(context, -15, -38, 30, 33, 5);
  lamp(context, colors.light(0.35 + 0.65 * glow), 18, () => box(context, -6, -29, 12, 8, 2));
  context.save();
  context.fillStyle = colors.gold(0.75);
  for (let bar = 0; bar < 5; bar++) {
    const height =
      9 * (0.25 + 0.75 * Math.abs(Math.sin(Math.PI * beat * (0.5 + 0.37 * bar) + bar)));
    context.fillRect(-9 + 4 * bar, -9 - height, 2.6, height);
  }
  context.restore();
}

function drawHead(
  context: CanvasRenderingContext2D,
  colors: DancerColors,
  { glow }: DancerPose,
): void {
  context.beginPath();
  context.moveTo(0, -17);
  context.lineTo(0, -24);
  context.stroke();
  lamp(context, colors.light(0.5 + 0.5 * glow), 14, () => disc(context, 0, -25.5, 2.2));
  box(context, -13, -17, 26, 19, 5);
  context.beginPath();
  context.arc(0, -8, 16, 1.08 * Math.PI, 1.92 * Math.PI);
  context.stroke();
  box(context, -17, -12, 5, 11, 1.5);
  box(context, 12, -12, 5, 11, 1.5);
  lamp(context, colors.gold(0.55 + 0.45 * glow), 20, () => box(context, -9, -12, 18, 7, 3));
}

function drawArm(
  context: CanvasRenderingContext2D,
  x: number,
  [upper, lower]: DancerPose['leftArm'],
): void {
  within(context, x, -33, upper, () => {
    limb(context, 17, 6.5);
    within(context, 0, 17, lower, () => {
      limb(context, 16, 5.5);
      disc(context, 0, 17.5, 3.6);
    });
  });
}

function drawLeg(
  context: CanvasRenderingContext2D,
  x: number,
  [upper, lower]: DancerPose['leftLeg'],
): void {
  within(context, x, 2, upper, () => {
    limb(context, 24, 8.5);
    within(context, 0, 24, lower, () => {
      limb(context, 23, 7.5);
      // The foot stays on the floor, and points outward.
      within(context, 0, 23, -upper - lower, () => box(context, x < 0 ? -9 : -3, -1, 12, 5, 1.5));
    });
  });
}

function within(
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  angle: number,
  draw: () => void,
): void {
  context.save();
  context.translate(x, y);
  context.rotate(angle);
  draw();
  context.restore();
}

function limb(context: CanvasRenderingContext2D, length: number, width: number): void {
  box(context, -width / 2, -0.15 * width, width, length + 0.3 * width, 0.45 * width);
}

function box(
  context: CanvasRenderingContext2D,
  ...[x, y, width, height, corner]: [number, number, number, number, number]
): void {
  context.beginPath();
  context.roundRect(x, y, width, height, corner);
  context.fill();
  context.stroke();
}

function disc(context: CanvasRenderingContext2D, x: number, y: number, radius: number): void {
  context.beginPath();
  context.arc(x, y, radius, 0, 2 * Math.PI);
  context.fill();
  context.stroke();
}

function lamp(
  context: CanvasRenderingContext2D,
  color: string,
  blur: number,
  draw: () => void,
): void {
  context.save();
  context.fillStyle = color;
  light(context, color, blur);
  draw();
  context.restore();
}

function light(context: CanvasRenderingContext2D, color: string, blur: number): void {
  context.shadowColor = color;
  context.shadowBlur = blur;
}
