import { get as getPlain } from 'node:http';
import { get as getSecure } from 'node:https';
import type { Readable } from 'node:stream';
import type { ClientRequest, ClientRequestConstructorOptions } from 'electron';
import { isSafeRedirect } from '../../common/public-url';

/** A server's answer, whose body comes as fast as it is read. */
export interface HttpAnswer {
  status: number;
  contentType: string;
  /** The length of the body, where the server has named it. */
  size?: number;
  body: AsyncIterator<Uint8Array>;
}

/** Asks for an address. Rejects, or breaks the body off, once the signal says so. */
export interface HttpClient {
  /** `start`: what comes before needn't be sent. */
  get(url: string, signal: AbortSignal, start?: number): Promise<HttpAnswer>;
  /** So long it may say nothing. */
  silenceLimitMs: number;
  silenceError: string;
}

export class RedirectRefused extends Error {
  constructor(readonly status: number) {
    super('redirect not allowed');
  }
}

export type PlatformRequest = (
  options: ClientRequestConstructorOptions,
) => Pick<ClientRequest, 'abort' | 'end' | 'followRedirect' | 'on'>;

/** The platform's own client, which knows the system's proxy. No redirect leads it home. */
export function createPlatformClient(makeRequest: PlatformRequest): HttpClient {
  return {
    silenceLimitMs: 45_000,
    silenceError: 'timeout: nothing came for 45 s',
    get: (url, signal, start) =>
      new Promise((resolve, reject) => {
        const request = makeRequest({ url, redirect: 'manual', headers: rangeFrom(start) });
        signal.addEventListener('abort', () => request.abort(), { once: true });
        request.on('redirect', (status, _method, target) => {
          // Electron cancels what isn't followed at once.
          if (isSafeRedirect(target)) request.followRedirect();
          else reject(new RedirectRefused(status));
        });
        request.on('response', (response) => {
          const { statusCode, headers } = response;
          // Electron's declarations don't say that it is a stream.
          resolve(answerOf(statusCode, headers, response as unknown as Readable));
        });
        request.on('error', reject);
        request.end();
      }),
  };
}

/** Asks the server without the platform's help, for networks in which that one fails. */
export const plainClient: HttpClient = {
  silenceLimitMs: 60_000,
  silenceError: 'timeout',
  get: (url, signal, start) =>
    new Promise((resolve, reject) => {
      const headers = { accept: '*/*', 'user-agent': 'RuredazIdar/0.1', ...rangeFrom(start) };
      const get = url.startsWith('https:') ? getSecure : getPlain;
      const request = get(url, { headers, signal }, (response) =>
        resolve(answerOf(response.statusCode, response.headers, response)),
      );
      request.on('error', reject);
    }),
};

function rangeFrom(start = 0): Record<string, string> {
  return start > 0 ? { range: `bytes=${start}-` } : {};
}

type Headers = Record<string, string | string[] | undefined>;

function answerOf(status = 0, headers: Headers, body: Readable): HttpAnswer {
  // A broken line also ends the next read, and nobody may be reading.
  body.on('error', () => {});
  const header = (name: string) => [headers[name]].flat()[0] ?? '';
  // A packed body arrives unpacked, and longer than it was announced.
  const length = header('content-encoding')
    ? Number.NaN
    : Number.parseInt(header('content-length'), 10);
  return {
    status,
    contentType: header('content-type'),
    ...(Number.isFinite(length) && { size: length }),
    body: body[Symbol.asyncIterator](),
  };
}
