import { once } from 'node:events';
import { type RequestOptions, request } from 'node:https';
import { connect } from 'node:net';
import type { RadarReport } from '../../common/radar/report';
import { APPLICATION_VERSION } from '../../common/version';

/**
 * Node.js leaves a name's first address after a quarter of a second, which is less than a slow
 * network needs, and then says that nobody is there.
 */
const PATIENTLY = { autoSelectFamilyAttemptTimeout: 1_500 };

/** Asks "https://…" for its page and calls "tcp://…", both past the system's proxy. */
export async function reach(address: string, signal: AbortSignal) {
  if (!URL.canParse(address)) return { ok: false, detail: 'bad url' };
  const url = new URL(address);
  return url.protocol === 'tcp:' ? tcpProbe(url, signal) : httpsProbe(url, signal);
}

/** Whether the report has arrived. */
export async function postRadarReport(
  url: string,
  report: RadarReport,
  signal: AbortSignal,
): Promise<boolean> {
  const body = Buffer.from(JSON.stringify(report));
  const headers = {
    'content-type': 'application/json; charset=utf-8',
    'content-length': body.length,
  };
  const status = await ask(new URL(url), { method: 'POST', headers, signal }, body);
  return status >= 200 && status < 300;
}

async function tcpProbe({ hostname, port }: URL, signal: AbortSignal) {
  const host = hostname.replace(/^\[(.*)\]$/, '$1');
  const socket = connect({ host, port: Number(port), ...PATIENTLY });
  socket.on('error', () => {});
  try {
    await once(socket, 'connect', { signal });
    return { ok: true, detail: `TCP ${host}:${port}` };
  } finally {
    socket.destroy();
  }
}

async function httpsProbe(url: URL, signal: AbortSignal) {
  const headers = { 'user-agent': `OrvantaRadar/${APPLICATION_VERSION} (desktop)` };
  const status = await ask(url, { headers, signal });
  return { ok: status >= 200 && status < 500, detail: `HTTP ${status}` };
}

/** The status alone: nobody wants the body, however long it is. */
function ask(url: URL, options: RequestOptions, body?: Buffer): Promise<number> {
  return new Promise((resolve, reject) => {
    const asked = request(url, { ...options, ...PATIENTLY }, (response) => {
      response.on('error', () => {});
      response.destroy();
      resolve(response.statusCode ?? 0);
    });
    asked.on('error', reject);
    asked.end(body);
  });
}
