import { driftCorrection } from './playback';
import type { TrackMedia } from './track-media';

/** A player that stands may be so far from its place. */
const PARKED_MS = 50;

interface Wanted {
  readonly media: TrackMedia | undefined;
  /** Another one for each start. */
  readonly start: string;
  readonly isStanding: boolean;
  /** 0 to 1. */
  readonly volume: number;
  /** In milliseconds, at the moment of the call. */
  readPosition(): number;
}

/** Plays the tracks of the cabin, each where it is for all. */
export class TrackPlayer {
  readonly video = document.createElement('video');
  private readonly audio = document.createElement('audio');
  private start = '';
  /** Its beginning took a moment, which has been made up for. */
  private isSettled = false;

  /** Browsers may want a press before they play: then it calls `onRefused`. */
  constructor(private readonly onRefused: () => void) {
    this.video.className = 'rm-cinema-video';
    this.video.playsInline = true;
    this.video.preload = 'auto';
    this.audio.preload = 'auto';
  }

  mute(isMuted: boolean): void {
    this.video.muted = isMuted;
    this.audio.muted = isMuted;
  }

  stop(): void {
    this.video.pause();
    this.audio.pause();
  }

  /** Call it again and again: it sets right whatever has left its place. */
  follow({ media, start, isStanding, volume, readPosition }: Wanted): void {
    if (!media) {
      this.stop();
      return;
    }
    const isVideo = media.meta.kind === 'video';
    const [player, other] = isVideo ? [this.video, this.audio] : [this.audio, this.video];
    other.pause();
    if (start !== this.start || player.src !== media.url) {
      this.start = start;
      this.isSettled = false;
    }
    if (player.src !== media.url) player.src = media.url;
    const targetMs = readPosition();
    if (isStanding) {
      player.pause();
      const isFar = Math.abs(player.currentTime * 1000 - targetMs) > PARKED_MS;
      if (isFar) player.currentTime = targetMs / 1000;
      return;
    }
    // Where nobody knows the length, only the file itself ends.
    if (targetMs >= player.duration * 1000) {
      player.pause();
      return;
    }
    player.volume = volume;
    if (player.paused) {
      player.currentTime = targetMs / 1000;
      void this.begin(player, readPosition);
    } else if (!player.seeking && player.readyState >= player.HAVE_FUTURE_DATA) {
      const { speed, isJump } = driftCorrection(targetMs, player.currentTime * 1000);
      player.playbackRate = speed;
      if (isJump) player.currentTime = targetMs / 1000;
    }
  }

  private async begin(player: HTMLMediaElement, readPosition: () => number): Promise<void> {
    const { start } = this;
    try {
      await player.play();
    } catch (error) {
      // A pause in between also ends the attempt, and is no refusal.
      if (error instanceof DOMException && error.name === 'NotAllowedError') this.onRefused();
      return;
    }
    if (this.isSettled || this.start !== start) return;
    this.isSettled = true;
    player.currentTime = readPosition() / 1000;
  }
}
