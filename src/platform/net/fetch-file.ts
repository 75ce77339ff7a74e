import { getBridge } from '../../bridge/bridge';
import { phonePlugin } from '../../bridge/mobile';
import { isPublicHttpUrl } from '../../common/public-url';
import { collectBytes } from './collect-bytes';
import { type FetchedFile, FetchFileError, type FetchFileOptions } from './fetched-file';
import { fetchThroughHost } from './host-fetch';
import { nativeFetchFile } from './native-fetch';
import { withPageRequest } from './page-request';

/**
 * Fetches a file of any size from a public address. Fails with a `FetchFileError`, or with the
 * signal's reason.
 */
export async function fetchFile(url: string, options: FetchFileOptions = {}): Promise<FetchedFile> {
  if (!isPublicHttpUrl(url)) throw new FetchFileError('refused', 'URL not allowed');
  const { fileFetchOpen, fileFetchRead, fileFetchClose } = getBridge();
  if (fileFetchOpen && fileFetchRead && fileFetchClose) {
    return fetchThroughHost({ fileFetchOpen, fileFetchRead, fileFetchClose }, url, options);
  }
  const http = phonePlugin('CapacitorHttp');
  return http ? fetchOnPhone(http, url, options) : fetchFileDirectly(url, options);
}

/**
 * The same by the page alone, from any address: only for those that the user's own server has
 * given, and as a second try after a 'network' problem. Redirects could lead anywhere, so they fail.
 */
export async function fetchFileDirectly(
  url: string,
  options: FetchFileOptions = {},
): Promise<FetchedFile> {
  const { start = 0 } = options;
  if (start === 0) return request(url, options);
  let isHeard = false;
  const onProgress = (received: number, total?: number) => {
    isHeard = true;
    options.onProgress?.(received, total);
  };
  try {
    return await request(url, { ...options, onProgress }, { range: `bytes=${start}-` });
  } catch (error) {
    const isCut = error instanceof FetchFileError && error.problem === 'network';
    if (isHeard || !isCut) throw error;
    // Some browsers first ask the server whether it takes such a question, and not every one does.
    return request(url, options);
  }
}

async function request(
  url: string,
  options: FetchFileOptions,
  headers?: Record<string, string>,
): Promise<FetchedFile> {
  const init = { signal: options.signal, redirect: 'manual', headers } as const;
  return withPageRequest(url, init, async (response, pieces) => {
    const { type, ok, status, headers } = response;
    if (type === 'opaqueredirect') throw new FetchFileError('refused', 'redirect not allowed');
    if (!ok) throw new FetchFileError('status', `HTTP ${status}`, status);
    const size = Number(headers.get('content-length')) || undefined;
    const bytes = await collectBytes(pieces, { size, status }, options);
    return { bytes, contentType: headers.get('content-type') ?? '', status, via: 'fetch' };
  });
}

/** The shell hands files over as one text, so it only gets what a page may not have. */
async function fetchOnPhone(
  http: Parameters<typeof nativeFetchFile>[0],
  url: string,
  options: FetchFileOptions,
): Promise<FetchedFile> {
  let received = 0;
  const onProgress = (count: number, total?: number) => {
    received = count;
    options.onProgress?.(count, total);
  };
  try {
    return await fetchFileDirectly(url, { ...options, onProgress });
  } catch (error) {
    const problem = error instanceof FetchFileError && error.problem;
    if (received > 0 || (problem !== 'network' && problem !== 'refused')) throw error;
    return nativeFetchFile(http, url, options);
  }
}
