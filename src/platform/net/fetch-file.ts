import { isPublicHttpUrl } from '../../common/public-url';
import { createByteCollector } from './collect-bytes';
import { watchSilence } from './silence';

/** What a page can hold in one piece. */
const MOST_BYTES = 2 ** 31 - 1;
const SILENCE_LIMIT_MS = 60_000;

/** 'refused': the address, or one that it leads to, isn't public. Don't ask for it another way. */
export type FetchFileProblem = 'refused' | 'too-large' | 'status' | 'network';

export class FetchFileError extends Error {
  override name = 'FetchFileError';
  constructor(
    readonly problem: FetchFileProblem,
    message: string,
    /** The server's answer, when there was one. */
    readonly status?: number,
  ) {
    super(message);
  }
}

export interface FetchFileOptions {
  signal?: AbortSignal;
  onProgress?: (received: number, total?: number) => void;
  /** A larger file fails as 'too-large', before it is fetched where the server tells its size. */
  maxBytes?: number;
  /** Takes the bytes as they come, of a file that nobody should hold whole; `bytes` stays empty. */
  onPiece?: (piece: Uint8Array<ArrayBuffer>) => void | Promise<void>;
}

export interface FetchedFile {
  bytes: ArrayBuffer;
  contentType: string;
  status: number;
  /** Through the host, or by the page itself. */
  via: 'bridge' | 'fetch';
}

/**
 * Fetches a file of any size from a public address. Fails with a `FetchFileError`, or with the
 * signal's reason.
 */
export async function fetchFile(url: string, options: FetchFileOptions = {}): Promise<FetchedFile> {
  if (!isPublicHttpUrl(url)) throw new FetchFileError('refused', 'URL not allowed');
  return fetchFileDirectly(url, options);
}

/**
 * The same by the page alone, from any address: only for those that the user's own server has
 * given, and as a second try after a 'network' problem. Redirects could lead anywhere, so they fail.
 */
export async function fetchFileDirectly(
  url: string,
  { signal, onProgress, onPiece, maxBytes = MOST_BYTES }: FetchFileOptions = {},
): Promise<FetchedFile> {
  const silence = watchSilence(SILENCE_LIMIT_MS, signal);
  try {
    const response = await fetch(url, { signal: silence.signal, redirect: 'manual' });
    const { status, headers, body } = response;
    if (response.type === 'opaqueredirect') {
      throw new FetchFileError('refused', 'redirect not allowed');
    }
    if (!response.ok) throw new FetchFileError('status', `HTTP ${status}`, status);
    const total = Number(headers.get('content-length')) || undefined;
    const tooLarge = () => new FetchFileError('too-large', 'response too large', status);
    if (total && total > maxBytes) throw tooLarge();
    const collector = createByteCollector(onPiece ? 0 : total);
    let received = 0;
    for await (const piece of body ?? []) {
      silence.heard();
      received += piece.length;
      if (received > maxBytes) throw tooLarge();
      if (onPiece) await onPiece(piece);
      else collector.add(piece);
      onProgress?.(received, total);
    }
    const contentType = headers.get('content-type') ?? '';
    return { bytes: collector.finish(), contentType, status, via: 'fetch' };
  } catch (error) {
    signal?.throwIfAborted();
    if (error instanceof FetchFileError) throw error;
    throw new FetchFileError('network', error instanceof Error ? error.message : String(error));
  } finally {
    silence.stop();
  }
}
