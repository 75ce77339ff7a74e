/** How a dancer stands: angles turn clockwise on the screen, offsets are in units of the body. */
export interface DancerPose {
  readonly hipX: number;
  readonly hipY: number;
  readonly lean: number;
  readonly head: number;
  readonly leftLeg: Limb;
  readonly rightLeg: Limb;
  readonly leftArm: Limb;
  readonly rightArm: Limb;
  /** From 0 to 1. */
  readonly glow: number;
}

/** The part at the body, and by how much the next one is turned further. */
type Limb = readonly [upper: number, lower: number];

const BEATS_OF_A_FIGURE = 8;

/** The whole dance: a bounce on each beat, a sway over four, and other arms every eight. */
export function dancerPose(beat: number, energy: number): DancerPose {
  const sinceBeat = beat - Math.floor(beat);
  const bounce = (1 - sinceBeat) ** 2.2 * energy;
  const sway = Math.sin((Math.PI * beat) / 2) * energy;
  return {
    hipX: 7 * sway,
    hipY: 5 * bounce,
    lean: -0.08 * sway,
    head: 0.12 * energy * Math.sin(2 * Math.PI * (beat - 0.18)),
    leftLeg: [0.1 + 0.35 * bounce + 0.15 * Math.max(0, sway), -0.6 * bounce],
    rightLeg: [-0.1 - 0.35 * bounce + 0.15 * Math.min(0, sway), 0.6 * bounce],
    ...armsOf(beat, energy, bounce),
    glow: 0.55 + 0.45 * (1 - sinceBeat) ** 3 * energy,
  };
}

function armsOf(
  beat: number,
  energy: number,
  bounce: number,
): Pick<DancerPose, 'leftArm' | 'rightArm'> {
  switch (Math.floor(beat / BEATS_OF_A_FIGURE) % 3) {
    case 0: {
      const [upper, lower] = [0.5 + 0.35 * bounce, 1.9 - 0.5 * bounce];
      return { leftArm: [upper, lower], rightArm: [-upper, -lower] };
    }
    case 1: {
      // They wave in turn.
      const turn = (Math.sin((Math.PI * beat) / 2) + 1) / 2;
      const left = 0.5 - 0.5 * Math.cos(Math.PI * turn);
      const right = 1 - left;
      return {
        leftArm: [0.4 + 2.3 * left * energy, 0.6 - 0.4 * left],
        rightArm: [-0.4 - 2.3 * right * energy, -0.6 + 0.4 * right],
      };
    }
    default:
      return {
        leftArm: [0.9, 1.9],
        rightArm: [-2.3 - 0.4 * bounce * energy, -0.25 + 0.15 * Math.sin(Math.PI * beat)],
      };
  }
}
