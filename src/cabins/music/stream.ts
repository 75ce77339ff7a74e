import type { Mp3Frames } from './mp3';
import type { MusicOutput } from './output';
import { closeSoftly, openSoftly, type Sound } from './sound';

/** A player begins when it can: so it begins earlier, and a delay takes up what comes too early. */
const AHEAD_S = 0.4;
const MOST_AHEAD_S = 5;
/** From its first sound on, its position tells the truth. */
const SETTLING_S = 0.05;
/** A frame may need some sound of those before it. */
const FRAMES_BEFORE = 4;

export interface LongSound {
  readonly file: Blob;
  /** Of an MP3 file. */
  readonly frames: Mp3Frames | null;
}

/**
 * Plays a file without having all of its sound in memory, from a time on. `zeroAt` tells where its
 * beginning has to lie, which may become clearer until it is heard. `onFail`: nothing will be heard.
 */
export function playStream(
  output: MusicOutput,
  sound: LongSound,
  startAt: number,
  zeroAt: () => number,
  onFail: (error: unknown) => void,
): Sound {
  const { context } = output;
  const life = new AbortController();
  const player = new Audio();
  // Otherwise it leaves out small changes of its speed.
  player.preservesPitch = false;
  const source = context.createMediaElementSource(player);
  const delay = new DelayNode(context, { maxDelayTime: MOST_AHEAD_S });
  source.connect(delay);
  // It only moves on while somebody takes its sound.
  const gain = output.connect(delay);
  let isOpen = false;
  let fileStart = 0;

  const zero = () => context.currentTime + delay.delayTime.value - fileStart - player.currentTime;

  /** Gets it ready to be heard from the start on, or from a later place when that takes too long. */
  async function begin(aheadS: number): Promise<void> {
    const at = Math.max(startAt, zeroAt(), context.currentTime + aheadS * 1.5);
    const position = at - zeroAt();
    fileStart = load(player, sound, position);
    await untilReady(player, life.signal);
    await output.reach(at - aheadS);
    life.signal.throwIfAborted();
    await player.play();
    await output.reach(context.currentTime + SETTLING_S);
    life.signal.throwIfAborted();
    const earlyS = zeroAt() - zero();
    if (earlyS < 0 || earlyS > MOST_AHEAD_S || context.currentTime > at) {
      player.pause();
      return begin(Math.min(aheadS * 2, MOST_AHEAD_S));
    }
    delay.delayTime.value = earlyS;
    openSoftly(gain, { at, position });
    isOpen = true;
  }

  begin(AHEAD_S).catch((error) => {
    if (!life.signal.aborted) onFail(error);
  });
  return {
    zero: () => (isOpen ? zero() : null),
    isHeard: () => isOpen,
    setSpeed: (speed) => {
      player.playbackRate = speed;
    },
    stop() {
      life.abort();
      closeSoftly(gain, () => {
        player.pause();
        URL.revokeObjectURL(player.src);
        player.removeAttribute('src');
        source.disconnect();
      });
    },
  };
}

/** Lets it begin near a place; gives the time at which what it has been given begins. */
function load(player: HTMLMediaElement, { file, frames }: LongSound, position: number): number {
  URL.revokeObjectURL(player.src);
  if (!frames) {
    player.src = URL.createObjectURL(file);
    player.currentTime = position;
    return 0;
  }
  const { offsets, durationS } = frames;
  const place = Math.min(Math.floor(position / durationS), offsets.length - 1);
  const first = Math.max(0, place - FRAMES_BEFORE);
  player.src = URL.createObjectURL(file.slice(offsets[first], file.size, 'audio/mpeg'));
  return first * durationS;
}

function untilReady(player: HTMLMediaElement, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const isReady = () => !player.seeking && player.readyState >= player.HAVE_FUTURE_DATA;
    const look = () => {
      if (isReady()) resolve();
    };
    for (const name of ['canplay', 'seeked']) player.addEventListener(name, look, { signal });
    player.addEventListener('error', () => reject(player.error), { signal });
    signal.addEventListener('abort', () => reject(signal.reason));
    look();
  });
}
