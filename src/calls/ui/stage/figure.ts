/*
 * Computes and paints a cloud of points with a simple 3D projection. The shape of a scene is
 * written into a target buffer, and the current points glide towards it as time advances. Drawing
 * copies each point into one shared mark, lets the scene's view move or tint it, then turns,
 * projects and paints it. The caller is expected to call advance with the time passed and the
 * voices before draw, and show when the scene changes.
 */
import { hashUnit } from '../../../visuals/particles/points';
import { drawSatellites } from './satellites';
import type { CallScene } from './scenes';
import { fillCallScene, isLoose, linkSag, partOf, SATELLITE_X } from './shapes';

const GLIDE_PER_S = 3.2;
const FOLLOW_PER_S = 8;
/**
 * A point at depth z is enlarged by 3.5 / (3.5 - z): at z = 1 that is 1.4. Shapes must stay well
 * in front of this distance, since the division breaks down at 3.5.
 */
const CAMERA_DISTANCE = 3.5;
/** Of the box's smaller side, for one unit of a shape. */
const SCALE = 0.36;
const SMALL_BOX = 200;
/**
 * Points at or below this opacity are skipped and cost no painting.
 */
const UNSEEN = 0.01;
/** One voice must be louder than the other by this much to be the one who speaks. */
const LEAD = 0.04;

export interface FigureColors {
  gold: string;
  goldLight: string;
  paper: string;
  warn: string;
  dark: string;
}

/** How loud the two speak, from 0 to 1. */
export interface Voices {
  me: number;
  peer: number;
}

/**
 * One object per figure, changed in place by show and advance and read while drawing. timeS runs
 * on through all scenes, while ageS starts again with each.
 */
interface Moment {
  timeS: number;
  /** Since the scene began. */
  ageS: number;
  voices: Voices;
  /** How far voices have carried the link, and turned the two bodies. */
  flow: number;
  spin: Voices;
}

/** One point on its way to the screen. It is written anew for each, to spare the collector. */
interface Mark {
  x: number;
  y: number;
  z: number;
  alpha: number;
  color: 'gold' | 'goldLight' | 'paper' | 'warn' | null;
}

interface View {
  /** Turned towards the viewer by this much. */
  pitch: number;
  yaw(timeS: number): number;
  /**
   * Works on the mark before it is turned, in the shape's own coordinates. A colour left null is
   * chosen later by nearness.
   */
  move?(mark: Mark, index: number, moment: Moment): void;
}

const VIEWS: Readonly<Record<CallScene, View>> = {
  tether: {
    pitch: 0.12,
    yaw: (timeS) => 0.22 * Math.sin(0.4 * timeS),
    move(mark, index, { timeS }) {
      // Runs from 0 to 1 in about 2.2 seconds. At 1 s it is 0.45, and the points whose hash lies
      // between 0.39 and 0.51 light up.
      const pulse = (0.45 * timeS) % 1;
      if (Math.abs(hashUnit(index, 1) - pulse) < 0.06) mark.color = 'goldLight';
      else mark.alpha = 0.55;
    },
  },
  winding: { pitch: 0.35, yaw: (timeS) => 1.1 * timeS },
  saturn: { pitch: 0.1, yaw: (timeS) => 0.12 * Math.sin(0.25 * timeS), move: moveInSaturn },
  nebula: {
    pitch: 0.3,
    yaw: (timeS) => 0.12 * timeS,
    move(mark, index, { timeS }) {
      if (!isLoose(index)) return;
      mark.x *= 1 + 0.08 * Math.sin(0.7 * timeS + index);
      mark.alpha = 0.22;
      mark.color = 'warn';
    },
  },
  ripple: {
    pitch: 0.85,
    yaw: (timeS) => 0.2 * timeS,
    move(mark, _, { timeS }) {
      // The phase falls with time and grows with the distance from the middle, so the waves travel
      // outwards.
      mark.y += 0.08 * Math.sin(7 * Math.hypot(mark.x, mark.z) - 4 * timeS);
    },
  },
  erosion: {
    pitch: 0.3,
    yaw: (timeS) => 0.18 * timeS,
    move(mark, index, { ageS }) {
      if (!isLoose(index)) {
        // Points that hold on fade to 0.35 within 2.6 seconds and stay there.
        mark.alpha = Math.max(0.35, 1 - ageS / 4);
        return;
      }
      const distance = 1 + 0.25 * Math.min(ageS, 4);
      mark.x *= distance;
      mark.y *= distance;
      mark.z *= distance;
      // Loose points are gone after 2.4 seconds, at 1.6 times their first distance. The age of the
      // scene is used, so the decay starts afresh whenever the scene is entered.
      mark.alpha = Math.max(0, 1 - ageS / 2.4);
    },
  },
  dust: {
    pitch: 0.6,
    yaw: (timeS) => 0.05 * timeS,
    move(mark, index, { timeS }) {
      mark.x += 0.02 * Math.sin(0.3 * timeS + index);
      mark.alpha = 0.45;
      mark.color = 'paper';
    },
  },
};

/** A cloud of points that glides from one scene's shape into the next, and moves with both voices. */
export function createCallFigure(count: number, first: CallScene) {
  // Three numbers per point: x, y and z.
  const current = new Float32Array(3 * count);
  const target = new Float32Array(3 * count);
  let scene = first;
  let sinceS = 0;
  const moment: Moment = {
    timeS: 0,
    ageS: 0,
    voices: { me: 0, peer: 0 },
    flow: 0,
    spin: { me: 0, peer: 0 },
  };
  const mark: Mark = { x: 0, y: 0, z: 0, alpha: 1, color: null };
  fillCallScene(target, scene, count);
  // The first shape stands at once, without gliding in from zero.
  current.set(target);

  return {
    count,

    show(next: CallScene, isStill: boolean): void {
      // Showing the same scene again keeps its age. For a new one only the target is refilled, so
      // the glide starts from wherever the points are now.
      if (next !== scene) {
        scene = next;
        sinceS = moment.timeS;
        moment.ageS = 0;
        fillCallScene(target, scene, count);
      }
      // Without motion nothing would carry the points to the target, so they are put there
      // directly.
      if (isStill) current.set(target);
    },

    advance(stepS: number, voices: Voices): void {
      // The exponential makes the glide independent of the frame rate: one step of 0.1 s covers
      // about 27% of the way, and two steps of 0.05 s cover the same.
      const glide = 1 - Math.exp(-GLIDE_PER_S * stepS);
      for (let at = 0; at < current.length; at++) {
        const from = current[at] ?? 0;
        current[at] = from + ((target[at] ?? 0) - from) * glide;
      }
      // Must come before the age is computed, as it moves timeS forward.
      follow(moment, voices, stepS);
      moment.ageS = moment.timeS - sinceS;
    },

    draw(
      context: CanvasRenderingContext2D,
      { width, height }: { width: number; height: number },
      colors: FigureColors,
    ): void {
      const { pitch, yaw, move } = VIEWS[scene];
      const shorter = Math.min(width, height);
      const scale = SCALE * shorter;
      const dot = shorter < SMALL_BOX ? 1.3 : 1.9;
      const angle = yaw(moment.timeS);
      const [cosYaw, sinYaw] = [Math.cos(angle), Math.sin(angle)];
      const [cosPitch, sinPitch] = [Math.cos(pitch), Math.sin(pitch)];
      context.clearRect(0, 0, width, height);
      for (let index = 0; index < count; index++) {
        mark.x = current[3 * index] ?? 0;
        mark.y = current[3 * index + 1] ?? 0;
        mark.z = current[3 * index + 2] ?? 0;
        // The mark is reused, so whatever the previous point left in it has to be reset.
        mark.alpha = 1;
        mark.color = null;
        move?.(mark, index, moment);
        // First the turn about the vertical axis, then the tilt towards the viewer, which works on
        // the depth already turned.
        const x = mark.x * cosYaw - mark.z * sinYaw;
        const turnedZ = mark.x * sinYaw + mark.z * cosYaw;
        const y = mark.y * cosPitch - turnedZ * sinPitch;
        const z = mark.y * sinPitch + turnedZ * cosPitch;
        // Maps a depth from -1.1 to 1.1 onto 0 to 1, clamped at both ends. A point at z = 0 gets
        // 0.5 and so an opacity of about 0.45 before its own alpha.
        const nearness = Math.min(1, Math.max(0, (z + 1.1) / 2.2));
        const opacity = mark.alpha * (0.12 + 0.88 * nearness ** 1.4);
        if (opacity <= UNSEEN) continue;
        const perspective = CAMERA_DISTANCE / (CAMERA_DISTANCE - z);
        const side = dot * (0.55 + 1.1 * nearness) * perspective;
        const left = width / 2 + x * scale * perspective - side / 2;
        // Subtracted because y points up in the shapes and down on the canvas.
        const top = height / 2 - y * scale * perspective - side / 2;
        context.globalAlpha = opacity;
        context.fillStyle = colors[mark.color ?? (nearness > 0.62 ? 'goldLight' : 'gold')];
        context.fillRect(left, top, side, side);
      }
      context.globalAlpha = 1;
      if (scene !== 'saturn') return;
      // The bodies sit on the x axis, so this is the same projection with y and z at zero. Change
      // it together with the one in the loop, or the bodies drift away from their points.
      const bodies = [-SATELLITE_X, SATELLITE_X].map((x) => {
        const z = x * sinYaw * cosPitch;
        const perspective = CAMERA_DISTANCE / (CAMERA_DISTANCE - z);
        return {
          x: width / 2 + x * cosYaw * scale * perspective,
          y: height / 2 + x * sinYaw * sinPitch * scale * perspective,
          size: 0.3 * scale * perspective,
        };
      });
      drawSatellites(context, bodies, moment, colors);
    },
  };
}

/** Voices set the pace, so what they move is summed up: a louder word hurries, and jumps nowhere. */
function follow(moment: Moment, { me, peer }: Voices, stepS: number): void {
  const { voices, spin } = moment;
  // Capped at 1 so that a long step can't overshoot: 0.05 s covers 40% of the difference, and from
  // 0.125 s on the voice is reached at once.
  const share = Math.min(1, FOLLOW_PER_S * stepS);
  moment.timeS += stepS;
  voices.me += (me - voices.me) * share;
  voices.peer += (peer - voices.peer) * share;
  // The two bodies turn in opposite directions, from 0.5 radians per second in silence up to 2.1
  // at full voice.
  spin.me += (0.5 + 1.6 * voices.me) * stepS;
  spin.peer -= (0.5 + 1.6 * voices.peer) * stepS;
  const lead = voices.me - voices.peer;
  // With voices this close the link stops where it is and doesn't flicker between directions.
  if (Math.abs(lead) <= LEAD) return;
  moment.flow += Math.sign(lead) * (0.2 + 0.9 * Math.max(voices.me, voices.peer)) * stepS;
}

function moveInSaturn(mark: Mark, index: number, { timeS, voices, flow, spin }: Moment): void {
  const part = partOf(index);
  if (part === 'star') {
    mark.alpha = 0.25 + 0.2 * Math.sin(1.3 * timeS + index);
    mark.color = 'paper';
    return;
  }
  if (part === 'link') {
    const loudness = Math.max(voices.me, voices.peer);
    // The place along the link as a share from 0 to 1, shifted by the flow. With x = 0 and a flow
    // of 0.75 it is 1.25, wraps to 0.25 and puts the point halfway between the middle and the left
    // body. Taking off the floor also wraps a negative flow correctly, when the peer leads.
    const along = (mark.x + SATELLITE_X) / (2 * SATELLITE_X) + flow;
    const x = SATELLITE_X * (2 * (along - Math.floor(along)) - 1);
    // Moves the point by the difference in sag, so it keeps its own offset from the curve. This
    // needs the old mark.x and so must come before it is overwritten.
    mark.y += linkSag(x) - linkSag(mark.x);
    mark.x = x;
    mark.alpha = 0.16 + 0.84 * Math.min(1, 1.4 * loudness);
    if (loudness > 0.25 && hashUnit(index, 11) < loudness) mark.color = 'goldLight';
    return;
  }
  // Stars and the link have returned by now, so the part is 'me' or 'peer' and serves as a key.
  const loudness = voices[part];
  const centre = part === 'me' ? -SATELLITE_X : SATELLITE_X;
  const [cos, sin] = [Math.cos(spin[part]), Math.sin(spin[part])];
  // Measured from the body's own centre, so that a voice swells the body, by up to 45%, and spins
  // it in place.
  const x = (mark.x - centre) * (1 + 0.45 * loudness);
  const z = mark.z * (1 + 0.45 * loudness);
  mark.x = centre + x * cos - z * sin;
  mark.z = x * sin + z * cos;
  mark.alpha = 0.45 + 0.55 * Math.min(1, 1.5 * loudness);
  if (loudness > 0.2) mark.color = 'goldLight';
}
