import { NET_FETCH_MAX_BYTES } from '../../common/net-answer';
import { isPublicHttpUrl } from '../../common/public-url';
import { isRecord } from '../../common/record';
import { redactLogText } from '../../common/redact';
import { createPageThings } from '../page-things';
import type { PageHandlers } from '../serve-bridge';
import { type Download, readWhole, startDownload, TooLarge } from './download';
import { formatFetchError, isSuccess, shapeAnswer } from './fetch-answer';
import {
  createPlatformClient,
  type HttpClient,
  type PlatformRequest,
  plainClient,
  RedirectRefused,
} from './http-clients';

/** So much of a file crosses at once; less on a slow line, so that the progress shows. */
const PIECE_BYTES = 1 << 20;
const PIECE_TIME_MS = 200;

interface NetFetchOptions {
  request: PlatformRequest;
  /** Which proxy the platform would take; only for the log. */
  resolveProxy: (url: string) => Promise<string>;
  log: (text: string) => void;
  maxBytes?: number;
}

type FetchMember = 'netFetch' | 'fileFetchOpen' | 'fileFetchRead' | 'fileFetchClose';

/** Fetches for the page what it can't fetch itself, from public addresses only. */
export function createNetFetch({
  request,
  resolveProxy,
  log,
  maxBytes = NET_FETCH_MAX_BYTES,
}: NetFetchOptions) {
  const platformClient = createPlatformClient(request);
  const downloads = createPageThings<Download>((download) => download.close());

  /** Does it with the platform's client and, when that fails, once more with the plain one. */
  async function withEither<Result>(
    url: string,
    job: (download: Download) => Promise<Result>,
    start?: number,
  ): Promise<Result> {
    const { host } = new URL(url);
    resolveProxy(url).then(
      (proxy) => log(`fetch ${host} proxy=${proxy}`),
      () => {},
    );
    try {
      return await withClient(platformClient, url, job, start);
    } catch (error) {
      log(`fetch ${host} failed: ${formatFetchError(error)}`);
      // Neither would be different the second time.
      if (error instanceof TooLarge || error instanceof RedirectRefused) throw error;
    }
    try {
      return await withClient(plainClient, url, job, start);
    } catch (error) {
      log(`fetch ${host} failed again: ${formatFetchError(error)}`);
      throw error;
    }
  }

  return {
    async netFetch(_page, asked) {
      const { url, responseType } = isRecord(asked) ? asked : {};
      const address = publicAddress(url);
      if (!address) return { ok: false, error: 'URL not allowed' };
      try {
        const { download, body } = await withEither(address, async (download) => ({
          download,
          body: await readWhole(download, maxBytes),
        }));
        const { status } = download;
        if (!isSuccess(status)) {
          // Such pages like to repeat the address, and a bot's has its token.
          const start = redactLogText(body.toString('utf8', 0, 400)).slice(0, 80);
          log(`fetch ${new URL(address).host} HTTP ${status} ${start}`);
        }
        return shapeAnswer(download, body, responseType);
      } catch (error) {
        if (error instanceof RedirectRefused) {
          return shapeAnswer({ status: error.status, contentType: '' }, Buffer.alloc(0), 'text');
        }
        return { ok: false, error: formatFetchError(error) };
      }
    },

    async fileFetchOpen(page, url, start) {
      const address = publicAddress(url);
      if (!address || !isPosition(start)) {
        return { ok: false, problem: 'refused', error: 'URL not allowed' };
      }
      try {
        const download = await withEither(address, async (opened) => opened, start);
        const { status, contentType, size } = download;
        if (isSuccess(status)) {
          return { ok: true, id: downloads.add(page, download), status, contentType, size };
        }
        download.close();
        // The plain client follows no redirect: it stands for a failure of the platform's client.
        const problem = status >= 300 && status < 400 ? 'network' : 'status';
        return { ok: false, problem, error: `HTTP ${status}`, status };
      } catch (error) {
        const problem = error instanceof RedirectRefused ? 'refused' : 'network';
        return { ok: false, problem, error: formatFetchError(error) };
      }
    },

    async fileFetchRead(page, id) {
      const download = downloads.get(page, id);
      if (!download) return { ok: false, error: 'bad arguments' };
      try {
        const { bytes, isLast } = await readPiece(download);
        if (isLast) downloads.take(page, id);
        return { ok: true, bytes, isLast };
      } catch (error) {
        downloads.take(page, id)?.close();
        return { ok: false, error: formatFetchError(error) };
      }
    },

    fileFetchClose(page, id) {
      downloads.take(page, id)?.close();
    },
  } satisfies PageHandlers<FetchMember>;
}

async function withClient<Result>(
  client: HttpClient,
  url: string,
  job: (download: Download) => Promise<Result>,
  start?: number,
): Promise<Result> {
  const download = await startDownload(client, url, start);
  try {
    return await job(download);
  } catch (error) {
    download.close();
    throw error;
  }
}

async function readPiece(download: Download) {
  const parts: Uint8Array[] = [];
  const startedAtMs = performance.now();
  let length = 0;
  let isLast = false;
  while (!isLast && length < PIECE_BYTES && performance.now() - startedAtMs < PIECE_TIME_MS) {
    const part = await download.read();
    if (part) {
      parts.push(part);
      length += part.length;
    } else isLast = true;
  }
  const bytes = new Uint8Array(length);
  let position = 0;
  for (const part of parts) {
    bytes.set(part, position);
    position += part.length;
  }
  return { bytes, isLast };
}

function isPosition(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

function publicAddress(url: unknown): string | null {
  const address = typeof url === 'string' ? url.trim() : '';
  return isPublicHttpUrl(address) ? address : null;
}
