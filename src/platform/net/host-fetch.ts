import { abortable } from '../../common/abortable';
import type { PlatformBridge } from '../../common/bridge';
import { collectBytes } from './collect-bytes';
import { type FetchedFile, FetchFileError, type FetchFileOptions, heard } from './fetched-file';

type FetchHost = Pick<PlatformBridge, 'fileFetchOpen' | 'fileFetchRead' | 'fileFetchClose'>;

/** Lets the host ask the server, and takes the file from it piece by piece. */
export async function fetchThroughHost(
  host: FetchHost,
  url: string,
  options: FetchFileOptions,
): Promise<FetchedFile> {
  const { signal, start = 0 } = options;
  const opening = host.fileFetchOpen(url, start);
  try {
    const opened = await heard(abortable(opening, signal), signal);
    if (!opened.ok) throw new FetchFileError(opened.problem, opened.error, opened.status);
    const { id, size, contentType, status } = opened;
    const bytes = await collectBytes(readPieces(host, id, signal), { size, status }, options);
    return { bytes, contentType, status, via: 'bridge' };
  } finally {
    // Also when nobody waits for it any more and the host is still opening it.
    opening.then(
      (opened) => opened.ok && host.fileFetchClose(opened.id),
      () => {},
    );
  }
}

async function* readPieces(host: FetchHost, id: number, signal?: AbortSignal) {
  for (let isLast = false; !isLast; ) {
    const piece = await heard(abortable(host.fileFetchRead(id), signal), signal);
    if (!piece.ok) throw new FetchFileError('network', piece.error);
    yield piece.bytes;
    isLast = piece.isLast;
  }
}
