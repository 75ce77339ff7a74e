import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer as createWebServer } from 'node:https';
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { createRequest } from '../../../desktop/net';
import { ensureCertificate } from '../../../server/certificate.mjs';
import { createHostRadar } from './radar';

/** The limits of the radar pass this much faster. */
const HURRY = 10;

let certificates: string;
let identity: { cert: Buffer; key: Buffer };
/** What the platform's client needs to find this machine's servers and to trust them. */
let flags: string[];
let folder: string;
/** Those that listen, with their connections. */
const servers = new Map<Server, Set<Socket>>();

beforeAll(async () => {
  certificates = mkdtempSync(join(tmpdir(), 'radar-certificates-'));
  const { cert, key, fingerprint } = await ensureCertificate(certificates, 'household.test');
  identity = { cert: readFileSync(cert), key: readFileSync(key) };
  flags = [
    '--host-resolver-rules=MAP *.household.test 127.0.0.1',
    `--ignore-certificate-errors-spki-list=${fingerprint}`,
  ];
});
afterAll(() => rmSync(certificates, { recursive: true }));

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'radar-'));
});
afterEach(async () => {
  await Promise.all([...servers.keys()].map(stop));
  rmSync(folder, { recursive: true });
});

async function listen(server: Server, port = 0): Promise<number> {
  const sockets = new Set<Socket>();
  servers.set(server, sockets);
  server.on('connection', (socket) => sockets.add(socket.on('error', () => {})));
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

async function stop(server: Server): Promise<void> {
  server.close();
  for (const socket of servers.get(server) ?? []) socket.destroy();
  servers.delete(server);
  await once(server, 'close');
}

/** A web server that keeps what is posted to it. */
function makeWebServer(status = 200) {
  const posted: { reason: string; title: string; app: object; body: string }[] = [];
  const server = createWebServer(identity, async (request, response) => {
    const parts = await request.toArray();
    if (request.method === 'POST') posted.push(JSON.parse(Buffer.concat(parts).toString()));
    response
      .writeHead(status, { location: 'https://home.household.test:1/' })
      .end('x'.repeat(100_000));
  });
  return { server, posted };
}

function makeRadar(addresses: Record<string, string>, reportUrl = '', interfaces = {}) {
  const log: string[] = [];
  const radar = createHostRadar({
    folder,
    reportUrl,
    request: createRequest(() => flags),
    targets: Object.entries(addresses).map(([label, address]) => ({ label, address })),
    interfaces: () => interfaces,
    log: (text) => log.push(text),
    after(delayMs, callback) {
      const timer = setTimeout(callback, delayMs / HURRY);
      return () => clearTimeout(timer);
    },
  });
  return { ...radar.handlers, log };
}

it('tells closed borders from no network', async () => {
  const home = makeWebServer(302);
  const abroad = createServer();
  const receiver = makeWebServer();
  const homePort = await listen(home.server);
  const abroadPort = await listen(abroad);
  const addresses = {
    'A home': `https://home.household.test:${homePort}/`,
    'C abroad': `tcp://localhost:${abroadPort}`,
  };
  const reportUrl = `https://home.household.test:${await listen(receiver.server)}/report`;
  const { radarProbe, radarGetStatus, radarSetAccount, log } = makeRadar(addresses, reportUrl);
  radarSetAccount('mama@household.test');
  const verdict = async () => (await radarProbe()).verdictCode;

  expect(await verdict()).toBe('BS_OFF');
  await stop(abroad);
  expect(await verdict()).toBe('BS_ON');
  await stop(home.server);
  expect(await verdict()).toBe('NO_NET');
  await listen(abroad, abroadPort);
  expect(await verdict()).toBe('STRANGE');
  expect(await makeRadar(addresses, '', { wg0: [] }).radarProbe()).toMatchObject({
    verdictCode: 'VPN_ACTIVE',
  });

  expect(receiver.posted.map(({ title }) => title)).toEqual(
    ['BS_OFF', 'BS_ON', 'NO_NET', 'STRANGE'].map((code) => `Radar: ${code} (manual)`),
  );
  expect(receiver.posted[1]).toMatchObject({
    app: { platform: 'desktop' },
    body: expect.stringMatching(
      /mama@household.test.+\nA home OK {3}\d+ms HTTP 302\nC abroad FAIL ECONNREFUSED\n/s,
    ),
  });
  expect(log[1]).toBe('BS_ON reason=manual sent queue=0 flushed=0');
  expect(await radarGetStatus()).toMatchObject({ lastVerdict: 'VPN_ACTIVE', queued: 0 });
});

it('comes to an end whatever a server does', async () => {
  const silent = await listen(createServer());
  const slow = createWebServer(identity);
  // Each byte comes in time, and the answer never does.
  slow.on('secureConnection', (socket) => {
    socket.write('HTTP/1.1 200 OK\r\nx: ');
    const timer = setInterval(() => socket.write('H'), 20);
    socket.on('close', () => clearInterval(timer));
  });
  const endless = createWebServer(identity);
  endless.on('secureConnection', (socket) => {
    socket.write(`HTTP/1.1 200 OK\r\nx: ${'x'.repeat(1_000_000)}`);
  });
  const strange = createServer((socket) => void socket.end('220 mail\r\n'));
  const broken = makeWebServer(503);
  const web = async (server: Server) => `https://home.household.test:${await listen(server)}/`;
  const { radarProbe, radarGetStatus } = makeRadar(
    {
      silent: `https://home.household.test:${silent}/`,
      slow: await web(slow),
      endless: await web(endless),
      strange: await web(strange),
      broken: await web(broken.server),
      unknown: 'tcp://nobody.invalid:443',
      unreadable: 'https://',
    },
    `https://home.household.test:${silent}/report`,
  );
  const { targets } = await radarProbe();
  const found = Object.fromEntries(targets.map(({ label, hit }) => [label, hit.detail]));
  expect(found).toMatchObject({ silent: 'timeout', slow: 'timeout', broken: 'HTTP 503' });
  expect(found).toMatchObject({ endless: 'HPE_HEADER_OVERFLOW', unreadable: 'bad url' });
  expect(targets.filter(({ hit }) => hit.ok)).toEqual([]);
  expect(await radarGetStatus()).toMatchObject({ lastVerdict: 'NO_NET', queued: 1 });
});

it('goes on with its record after a restart, and without a damaged one', async () => {
  await makeRadar({}, 'https://home.household.test:1/report').radarProbe();
  expect(await makeRadar({}).radarGetStatus()).toMatchObject({ lastVerdict: 'NO_NET', queued: 1 });
  writeFileSync(join(folder, 'radar.json'), '{"lastVerdict":"NO');
  expect(await makeRadar({}).radarGetStatus()).toMatchObject({ lastVerdict: '', queued: 0 });
});
