import { once } from 'node:events';
import { connect } from 'node:net';
import type { ClientRequestConstructorOptions } from 'electron';
import type { RadarReport } from '../../common/radar/report';
import { APPLICATION_VERSION } from '../../common/version';
import type { PlatformRequest } from '../net/http-clients';

/**
 * Node.js leaves a name's first address after a quarter of a second, which is less than a slow
 * network needs, and then says that nobody is there.
 */
const ADDRESS_PATIENCE_MS = 1_500;

/**
 * Web servers are asked by the platform's own client: it trusts what the system trusts, also the
 * virus scanner that stands between it and every server.
 */
export function createReach(makeRequest: PlatformRequest) {
  function ask(
    options: ClientRequestConstructorOptions,
    signal: AbortSignal,
    body?: string,
  ): Promise<number> {
    return new Promise((resolve, reject) => {
      const request = makeRequest({
        ...options,
        redirect: 'manual',
        credentials: 'omit',
        // What is remembered says nothing about the network.
        cache: 'no-store',
      });
      signal.addEventListener('abort', () => request.abort(), { once: true });
      // Somebody has answered, and nobody wants to know more.
      request.on('redirect', resolve);
      request.on('response', (response) => {
        response.on('error', () => {});
        resolve(response.statusCode);
      });
      request.on('error', (error) => reject(withCode(error)));
      request.end(body);
    });
  }

  return {
    /** Asks "https://…" for its page, and only calls "tcp://…". */
    async reach(address: string, signal: AbortSignal) {
      if (!URL.canParse(address)) return { ok: false, detail: 'bad url' };
      const url = new URL(address);
      if (url.protocol === 'tcp:') return tcpProbe(url, signal);
      const headers = { 'User-Agent': `OrvantaRadar/${APPLICATION_VERSION} (desktop)` };
      const status = await ask({ url: url.href, headers }, signal);
      return { ok: status >= 200 && status < 500, detail: `HTTP ${status}` };
    },

    /** Whether the report has arrived. */
    async postRadarReport(url: string, report: RadarReport, signal: AbortSignal) {
      const headers = { 'Content-Type': 'application/json; charset=utf-8' };
      const status = await ask({ url, method: 'POST', headers }, signal, JSON.stringify(report));
      return status >= 200 && status < 300;
    },
  };
}

async function tcpProbe({ hostname, port }: URL, signal: AbortSignal) {
  const host = hostname.replace(/^\[(.*)\]$/, '$1');
  const patience = { autoSelectFamilyAttemptTimeout: ADDRESS_PATIENCE_MS };
  const socket = connect({ host, port: Number(port), ...patience });
  socket.on('error', () => {});
  try {
    await once(socket, 'connect', { signal });
    return { ok: true, detail: `TCP ${host}:${port}` };
  } finally {
    socket.destroy();
  }
}

/** Chromium says "net::ERR_CONNECTION_REFUSED" where others have a code. */
function withCode(error: Error): Error {
  const [, code] = /^net::(\w+)/.exec(error.message) ?? [];
  return code ? Object.assign(error, { code }) : error;
}
