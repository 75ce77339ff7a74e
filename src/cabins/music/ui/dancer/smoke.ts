import { seededRandom } from '../../../../visuals/seeded-random';
import type { DancerColors, Stage } from './stage';

const MOST_PUFFS = 28;
const TICK_MS = 16;
/** All puffs are this large, and scaled. */
const SPRITE_PX = 64;

interface Puff {
  x: number;
  y: number;
  radius: number;
  readonly driftX: number;
  readonly driftY: number;
  /** In ticks. */
  age: number;
  readonly life: number;
  readonly color: keyof DancerColors;
  readonly wobble: number;
  readonly isInFront: boolean;
}

/** The smoke around a dancer. It rises in the same way each time. */
export class Smoke {
  private readonly random = seededRandom(7);
  private puffs: Puff[] = [];
  private sprites = new Map<string, HTMLCanvasElement>();

  /** The colours have changed. */
  repaint(): void {
    this.sprites.clear();
  }

  burst(stage: Stage): void {
    this.puffs.push(this.makePuff(stage, true), this.makePuff(stage, true));
  }

  move(stage: Stage, stepMs: number, amount: number): void {
    while (this.puffs.length < Math.round(MOST_PUFFS * amount)) {
      this.puffs.push(this.makePuff(stage, false));
    }
    const ticks = stepMs / TICK_MS;
    for (const puff of this.puffs) {
      puff.age += ticks;
      puff.x += puff.driftX * ticks + 0.25 * Math.sin(0.012 * puff.age + puff.wobble);
      puff.y += puff.driftY * ticks;
      puff.radius += 0.05 * ticks;
    }
    this.puffs = this.puffs.filter(({ age, life }) => age < life);
  }

  draw({ context, colors }: Stage, isInFront: boolean): void {
    context.save();
    if (!isInFront) context.globalCompositeOperation = 'lighter';
    for (const puff of this.puffs) {
      if (puff.isInFront !== isInFront) continue;
      const { x, y, radius, age, life, color } = puff;
      const strength = isInFront ? 0.07 : color === 'paper' ? 0.07 : 0.12;
      context.globalAlpha = Math.sin(Math.min(1, age / life) * Math.PI) * strength;
      const size = 2 * radius;
      context.drawImage(this.spriteOf(color, colors), x - radius, y - radius, size, size);
    }
    context.restore();
  }

  private spriteOf(color: keyof DancerColors, colors: DancerColors): HTMLCanvasElement {
    const known = this.sprites.get(color);
    if (known) return known;
    const sprite = document.createElement('canvas');
    sprite.width = SPRITE_PX;
    sprite.height = SPRITE_PX;
    const context = sprite.getContext('2d');
    const middle = SPRITE_PX / 2;
    const cloud = context?.createRadialGradient(middle, middle, 0, middle, middle, middle);
    if (context && cloud) {
      cloud.addColorStop(0, colors[color](1));
      cloud.addColorStop(0.55, colors[color](0.45));
      cloud.addColorStop(1, colors[color](0));
      context.fillStyle = cloud;
      context.fillRect(0, 0, SPRITE_PX, SPRITE_PX);
    }
    this.sprites.set(color, sprite);
    return sprite;
  }

  private makePuff({ width, height }: Stage, isBurst: boolean): Puff {
    const { random } = this;
    const hue = random();
    const reach = Math.min(0.42 * width, 0.75 * height) * (isBurst ? 0.6 : 1);
    return {
      x: 0.5 * width + (random() - 0.5) * 2 * reach,
      y: height * (isBurst ? 0.95 : 0.7 + 0.35 * random()),
      radius: height * ((isBurst ? 0.1 : 0.12) + 0.2 * random()),
      driftX: (random() - 0.5) * 0.35,
      driftY: -(0.15 + 0.4 * random()) * (isBurst ? 1.6 : 1),
      // At the beginning the air is full already.
      age: isBurst ? 0 : random() * 300,
      life: 380 + 560 * random(),
      color: hue < 0.4 ? 'gold' : hue < 0.7 ? 'light' : 'paper',
      wobble: 2 * Math.PI * random(),
      isInFront: random() < 0.3,
    };
  }
}
