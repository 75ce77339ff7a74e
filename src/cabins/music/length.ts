import { withoutAddresses } from '../../platform/blob-type';
import { Failure } from '../../platform/failure';
import { type Mp3Frames, readMp3Frames } from './mp3';

/** Beyond the end of every song. */
const FAR_AWAY_S = 1e101;
const WAVE_HEAD_BYTES = 36;

/**
 * How long a sound file plays, in milliseconds. Fails for what is none. It reads no more than it has
 * to: decoded, an hour of music fills the memory. `known`: its frames, if they have been looked for.
 */
export async function measureDuration(file: Blob, known?: Mp3Frames | null): Promise<number> {
  const frames = known === undefined ? await readMp3Frames(file) : known;
  if (frames) return Math.round(frames.offsets.length * frames.durationS * 1000);
  const { durationMs, isSilent } = await readPlayable(file);
  if (isSilent || durationMs === 0) throw new Failure('not_music');
  return durationMs;
}

/** What a file plays. Fails for one that doesn't play here. */
export async function readPlayable(file: Blob, signal?: AbortSignal) {
  const src = URL.createObjectURL(await withoutAddresses(file));
  try {
    return await lookInto(
      src,
      (player, durationMs) => ({
        durationMs,
        // Safari doesn't tell.
        isSilent: player.captureStream?.().getAudioTracks().length === 0,
        isSeen: player.videoWidth > 0,
      }),
      signal,
    );
  } finally {
    URL.revokeObjectURL(src);
  }
}

/** Looks at a player as soon as it knows what it would play. Fails for what doesn't play here. */
export async function lookInto<Found>(
  src: string,
  read: (player: HTMLVideoElement, durationMs: number) => Found,
  signal?: AbortSignal,
): Promise<Found> {
  const player = document.createElement('video');
  try {
    const durationMs = await new Promise<number>((resolve, reject) => {
      const look = () => {
        if (player.readyState === 0) return;
        // Recordings say only at their end how long they are.
        if (player.duration === Number.POSITIVE_INFINITY) player.currentTime = FAR_AWAY_S;
        else resolve(Math.round((player.duration || 0) * 1000));
      };
      player.onerror = () => reject(new Failure('not_music'));
      player.onloadedmetadata = look;
      player.ondurationchange = look;
      player.preload = 'metadata';
      player.src = src;
      signal?.addEventListener('abort', () => reject(signal.reason));
    });
    return read(player, durationMs);
  } finally {
    player.removeAttribute('src');
    // Only this ends what it fetches.
    player.load();
  }
}

/** Whether the sound lies there as it is played, at least as closely as on a CD. */
export async function isPlainWave(file: Blob): Promise<boolean> {
  const head = await file.slice(0, WAVE_HEAD_BYTES).arrayBuffer();
  if (head.byteLength < WAVE_HEAD_BYTES) return false;
  const names = new TextDecoder('latin1').decode(head);
  const view = new DataView(head);
  const isWave = names.startsWith('RIFF') && names.slice(8, 16) === 'WAVEfmt ';
  const isPlain = view.getUint16(20, true) === 1 && view.getUint16(34, true) >= 16;
  return isWave && isPlain && view.getUint32(24, true) >= 44_100;
}
