/** Frames in a second, each of a left and a right sample. */
export const APP_SOUND_RATE = 48_000;
const APP_SOUND_BUFFER_S = 0.15;
const FRAME_BYTES = 4;

/**
 * Samples of 16 bits on their way to a player. Those that it is late for are dropped, so the delay stays
 * short; where it is early it plays silence.
 */
export class PcmJitterBuffer {
  private readonly chunks: Int16Array[] = [];
  /** The next sample of the oldest chunk. */
  private offset = 0;
  private frames = 0;
  /** Chunks may end within a frame. */
  private rest = new Uint8Array(0);

  constructor(private readonly maxFrames = APP_SOUND_RATE * APP_SOUND_BUFFER_S) {}

  push(bytes: Uint8Array): void {
    const all = new Uint8Array(this.rest.length + bytes.length);
    all.set(this.rest);
    all.set(bytes, this.rest.length);
    const frames = Math.floor(all.length / FRAME_BYTES);
    this.rest = all.slice(frames * FRAME_BYTES);
    if (frames === 0) return;
    this.chunks.push(new Int16Array(all.buffer, 0, frames * 2));
    this.frames += frames;
    while (this.frames > this.maxFrames && this.chunks.length > 1) this.dropOldest();
  }

  /** Fills both sides of what is played next. */
  pull(left: Float32Array, right: Float32Array): void {
    for (let at = 0; at < left.length; at++) {
      const [chunk] = this.chunks;
      left[at] = (chunk?.[this.offset] ?? 0) / 32_768;
      right[at] = (chunk?.[this.offset + 1] ?? 0) / 32_768;
      if (!chunk) continue;
      this.offset += 2;
      this.frames -= 1;
      if (this.offset === chunk.length) this.dropOldest();
    }
  }

  private dropOldest(): void {
    const length = this.chunks.shift()?.length ?? 0;
    this.frames -= (length - this.offset) / 2;
    this.offset = 0;
  }
}
