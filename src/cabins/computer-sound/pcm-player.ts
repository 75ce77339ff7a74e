/*
 * Plays sound that arrives as byte chunks: each message on the port goes into a jitter buffer, and
 * each render call pulls from it into the two output channels.
 */
import { PcmJitterBuffer } from './pcm-buffer';

// Runs in the sound's own thread, which the page can't hold up.

declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: typeof AudioWorkletProcessor): void;

class PcmPlayer extends AudioWorkletProcessor {
  private readonly buffer = new PcmJitterBuffer();

  constructor() {
    super();
    this.port.onmessage = ({ data }: MessageEvent<Uint8Array>) => this.buffer.push(data);
  }

  process(_inputs: unknown, [output]: [Float32Array, Float32Array][]): boolean {
    if (output) this.buffer.pull(...output);
    // True keeps the processor alive through stretches without data.
    return true;
  }
}

registerProcessor('pcm-player', PcmPlayer);
