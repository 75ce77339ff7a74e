export interface FetchedFile {
  bytes: ArrayBuffer;
  contentType: string;
  status: number;
  /** Through the host, or by the page itself. */
  via: 'bridge' | 'fetch';
}

export interface FetchFileOptions {
  signal?: AbortSignal;
  onProgress?: (received: number, total?: number) => void;
  /** So many bytes are here already, and only what follows is wanted; only with `onPiece`. */
  start?: number;
  /** A larger file fails as 'too-large', before it is fetched where the server tells its size. */
  maxBytes?: number;
  /** Takes the bytes as they come, of a file that nobody should hold whole; `bytes` stays empty. */
  onPiece?: (piece: Uint8Array<ArrayBuffer>) => void | Promise<void>;
}

/**
 * 'refused': the address, or one that it leads to, isn't public, and must not be asked for in
 * another way either.
 */
type FetchFileProblem = 'refused' | 'too-large' | 'status' | 'network';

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

/** The result of a step of a request. Its failure tells the problem, or the caller's own reason. */
export async function heard<Result>(step: Promise<Result>, signal?: AbortSignal): Promise<Result> {
  try {
    return await step;
  } catch (error) {
    signal?.throwIfAborted();
    if (error instanceof FetchFileError) throw error;
    throw new FetchFileError('network', error instanceof Error ? error.message : String(error));
  }
}
