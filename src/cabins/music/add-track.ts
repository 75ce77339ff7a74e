import { newStanzaId } from '../../chats/stanza';
import { openMediaFile } from '../../messaging/files/decrypt-media';
import { UnaskedMediaError } from '../../messaging/files/receive-media';
import { uploadSealed } from '../../messaging/files/upload-sealed';
import { Failure } from '../../platform/failure';
import { measureDuration } from './length';
import { LONGEST_TITLE, type MusicTrack } from './state';
import { readFileTags, titleFromFileName } from './tags';

const MAX_BYTES = 100 * 1024 * 1024;

/** Seals a song and puts it where the others can fetch it. What is no sound never leaves. */
export async function uploadTrack(
  file: File,
  by: string,
  life: AbortSignal,
  onSending: () => void,
): Promise<MusicTrack> {
  if (file.size > MAX_BYTES) throw new Failure('track_too_large');
  const durationMs = await measureDuration(file);
  life.throwIfAborted();
  const names = await namesOf(file);
  onSending();
  const { link } = await uploadSealed(file, { signal: life });
  return {
    ...{ id: newStanzaId('tr'), url: link, ...names },
    ...{ durationMs: Math.round(durationMs), by, bytes: file.size },
  };
}

/** The song behind a link that the user has typed. */
export async function fetchTrack(url: string, life: AbortSignal): Promise<File> {
  const limits = { signal: life, maxBytes: MAX_BYTES };
  const blob = await openMediaFile(url, undefined, limits).catch((error) => {
    throw error instanceof UnaskedMediaError ? new Failure('track_too_large') : error;
  });
  return new File([blob], nameInLink(url), { type: blob.type });
}

export function nameInLink(url: string): string {
  const last = new URL(url).pathname.split('/').at(-1) ?? '';
  try {
    return decodeURIComponent(last) || 'track.mp3';
  } catch {
    return last;
  }
}

async function namesOf(file: File): Promise<{ title: string; artist: string }> {
  const tags = await readFileTags(file);
  const named = titleFromFileName(file.name);
  return {
    title: (tags.title || named.title).slice(0, LONGEST_TITLE),
    artist: (tags.artist || named.artist).slice(0, LONGEST_TITLE),
  };
}
