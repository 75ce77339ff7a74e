import { appLog } from '../../platform/log';
import { MusicOutput } from './output';
import { type Song, Songs, type TrackState } from './songs';
import { playBuffer, SOON_S, type Sound } from './sound';
import type { MusicTrack } from './state';
import { playStream } from './stream';

const CHECK_MS = 1000;
/** What is further from its place than this is set right at once, though it can be heard. */
const JUMP_S = 0.1;
/** From there on the speed changes, until nearly nothing is missing. */
const LATE_S = 0.006;
const IN_STEP_S = 0.002;
const CATCH_UP_S = 2;
/** Nobody hears that a song is higher by so little. */
const MOST_SPEED = 0.005;

/** All moments are those of `steadyNow()`. */
export interface MusicTarget {
  readonly track: MusicTrack;
  /** When its beginning is heard, or would have been. */
  readonly startAt: number;
  /** It is silent until then. */
  readonly armAt?: number;
}

/**
 * Plays the song of a cabin at the moment at which all hear it, and keeps it there. All of it ends with
 * `life`.
 */
export class MusicPlayer {
  private target: MusicTarget | null = null;
  private next: MusicTrack | null = null;
  private playing: { song: Song; sound: Sound; isLate: boolean } | null = null;
  private output: MusicOutput | null = null;
  private readonly songs: Songs;
  private volume = 1;
  private isMuted = false;

  /** `personOf` gives the address of whoever has a nick in the cabin. */
  constructor(
    private readonly life: AbortSignal,
    onChange: () => void,
    personOf: (nick: string) => string = () => '',
  ) {
    const needs = {
      ...{ personOf, decode: (bytes: ArrayBuffer) => this.open().context.decodeAudioData(bytes) },
      onChange: () => {
        this.apply();
        onChange();
      },
    };
    const timer = setInterval(() => this.apply(), CHECK_MS);
    life.addEventListener('abort', () => {
      clearInterval(timer);
      this.playing?.sound.stop();
    });
    this.songs = new Songs(needs, life);
  }

  /** What has to be heard now; nothing with null. */
  setTarget(target: MusicTarget | null): void {
    this.target = target;
    this.apply();
  }

  /** What comes next, so that it begins in time. */
  preload(track: MusicTrack | null): void {
    this.next = track;
  }

  /** The user wants it, wherever it lies, and whatever went wrong before. */
  request(track: MusicTrack): void {
    this.songs.want(track, true);
  }

  /** null for a song that nobody has wanted here lately. */
  stateOf(track: MusicTrack): TrackState | null {
    return this.songs.stateOf(track);
  }

  /** 1 is as it comes. */
  setVolume(volume: number): void {
    this.volume = Math.min(1, Math.max(0, volume));
    this.output?.setVolume(this.isMuted ? 0 : this.volume);
  }

  setMuted(isMuted: boolean): void {
    this.isMuted = isMuted;
    this.setVolume(this.volume);
  }

  private open(): MusicOutput {
    if (!this.output) {
      this.output = new MusicOutput(this.life, () => this.apply());
      this.setVolume(this.volume);
    }
    return this.output;
  }

  private apply(): void {
    if (this.life.aborted) return;
    const { target, next } = this;
    const song = target && this.songs.want(target.track);
    // A slow line has one song at a time.
    const isLoading = target && this.stateOf(target.track)?.at === 'loading';
    if (next && !isLoading) this.songs.want(next);
    this.songs.keepOnly([target?.track, next]);
    if (this.playing?.song !== song) this.stop();
    if (!target) this.output?.rest();
    if (!target || !(song || isLoading)) return;
    // That takes a moment, and the song may come in the last one.
    const output = this.open();
    output.wake();
    if (!song) return;
    if (!output.isReady) return;
    if (this.playing) this.keepInStep(target, output);
    else this.begin(target, song, output);
  }

  private begin(target: MusicTarget, song: Song, output: MusicOutput): void {
    const { track, startAt, armAt = startAt } = target;
    const zero = output.timeOf(startAt);
    const at = Math.max(output.context.currentTime + SOON_S, zero, output.timeOf(armAt));
    const start = { at, position: at - zero };
    if (start.position >= song.durationS) return;
    const zeroAt = () => output.timeOf(this.target?.startAt ?? startAt);
    const fail = (error: unknown) => this.songs.fail(track, error);
    const sound =
      'file' in song.sound
        ? playStream(output, song.sound, at, zeroAt, fail)
        : playBuffer(output, song.sound, start);
    this.playing = { song, sound, isLate: false };
    appLog.info('music', 'play', { offsetMs: Math.round(start.position * 1000) });
  }

  private keepInStep(target: MusicTarget, output: MusicOutput): void {
    const { playing } = this;
    const zero = playing?.sound.zero() ?? null;
    if (!playing || zero === null) return;
    const lateS = zero - output.timeOf(target.startAt);
    const isHeard = playing.sound.isHeard();
    if (Math.abs(lateS) > (isHeard ? JUMP_S : IN_STEP_S)) {
      if (isHeard) appLog.info('music', 'resync', { driftMs: Math.round(lateS * 1000) });
      this.stop();
      this.begin(target, playing.song, output);
      return;
    }
    playing.isLate = Math.abs(lateS) > (playing.isLate ? IN_STEP_S : LATE_S);
    const change = Math.min(MOST_SPEED, Math.max(-MOST_SPEED, lateS / CATCH_UP_S));
    playing.sound.setSpeed(playing.isLate ? 1 + change : 1);
  }

  private stop(): void {
    this.playing?.sound.stop();
    this.playing = null;
  }
}
