import { abortable } from '../../common/abortable';
import type { HttpAnswer, HttpClient } from './http-clients';

export interface Download extends Pick<HttpAnswer, 'status' | 'contentType' | 'size'> {
  /** The next bytes as they come in; null at the end. */
  read(): Promise<Uint8Array | null>;
  /** To be called in any case: a connection may still be open. */
  close(): void;
}

/**
 * Limits the server's silence and not the whole time, so that a large file arrives over any line.
 * While nobody reads, no time counts.
 */
export async function startDownload(
  client: HttpClient,
  url: string,
  start?: number,
): Promise<Download> {
  const controller = new AbortController();
  const { signal } = controller;

  async function hear<Result>(step: Promise<Result>): Promise<Result> {
    const giveUp = () => controller.abort(new Error(client.silenceError));
    const timer = setTimeout(giveUp, client.silenceLimitMs);
    try {
      return await abortable(step, signal);
    } finally {
      clearTimeout(timer);
    }
  }

  const { body, ...head } = await hear(client.get(url, signal, start));
  return {
    ...head,
    async read() {
      const { done, value } = await hear(body.next());
      return done ? null : value;
    },
    close: () => controller.abort(new Error('closed')),
  };
}

export async function readWhole(
  download: Pick<Download, 'read'>,
  maxBytes: number,
): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  for (let piece = await download.read(); piece; piece = await download.read()) {
    length += piece.length;
    if (length > maxBytes) throw new TooLarge('response too large');
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

export class TooLarge extends Error {}
