import { once } from 'node:events';
import { createServer } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';

/**
 * A relay between Telegram's bots and the passport. The tests play the bots: they confirm codes,
 * file reports under tokens, and say how well the relay is today.
 */
export async function startRelay() {
  /** Codes and the relay's answers about them; no answer yet for the others. */
  const codes = new Map();
  /** Tokens and what the bots report to who has them. */
  const reports = new Map();
  const health = { delayMs: 0, status: 0 };
  /** @type {string[]} */
  const asked = [];

  const server = createServer(async (request, response) => {
    const { method, url = '', headers } = request;
    // A browser asks first whether the page of another origin may show its token.
    if (method === 'OPTIONS') {
      response.writeHead(204, {
        'access-control-allow-origin': '*',
        'access-control-allow-headers': 'authorization',
      });
      response.end();
      return;
    }
    asked.push(url);
    await sleep(health.delayMs);
    const [status, body] = health.status ? [health.status, {}] : answer(url, headers);
    response.writeHead(status, { 'access-control-allow-origin': '*' });
    response.end(JSON.stringify(body));
  });

  function answer(url, { authorization = '' }) {
    const code = /^\/v1\/bind\/(.+)$/.exec(url)?.[1];
    if (code) return codes.get(code) ?? [200, { status: 'pending' }];
    if (url !== '/v1/passport') return [404, {}];
    const report = reports.get(authorization.replace(/^Bearer /, ''));
    return report ? [200, report] : [401, {}];
  }

  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = /** @type {import('node:net').AddressInfo} */ (server.address());
  return {
    url: `http://127.0.0.1:${port}`,
    asked: () => [...asked],
    confirm(code, token, telegram) {
      codes.set(code, [200, { status: 'confirmed', token, telegram }]);
      if (!reports.has(token)) reports.set(token, {});
    },
    refuse: (code) => void codes.set(code, [410, {}]),
    /** null revokes the token. */
    report: (token, report) => void (report ? reports.set(token, report) : reports.delete(token)),
    /** `status` is the answer to everything; 0 lets the relay work again. */
    be: (changed) => void Object.assign(health, changed),
    async stop() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
