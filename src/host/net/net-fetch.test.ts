import dns from 'node:dns';
import { createServer } from 'node:net';
import { setTimeout } from 'node:timers/promises';
import { afterEach, expect, it, vi } from 'vitest';
import { createRequest } from '../../../desktop/net';
import { startFileServer } from '../../../server/file-server.mjs';
import { startDownload } from './download';
import { type PlatformRequest, plainClient } from './http-clients';
import { createNetFetch } from './net-fetch';

const FLAGS = ['--host-resolver-rules=MAP *.household.test 127.0.0.1'];

type Server = Awaited<ReturnType<typeof startFileServer>>;

interface FetchOptions {
  maxBytes?: number;
  request?: PlatformRequest;
}

const servers: Server[] = [];

afterEach(async () => {
  vi.restoreAllMocks();
  await Promise.all(servers.splice(0).map((server) => server.stop()));
});

async function serve(answers: Parameters<typeof startFileServer>[0]): Promise<Server> {
  const server = await startFileServer(answers);
  servers.push(server);
  return server;
}

/** The host's members as a page has them, on the stand-in for the platform's own client. */
function makeFetch({ maxBytes, request = createRequest(() => FLAGS) }: FetchOptions = {}) {
  const resolveProxy = async () => 'DIRECT';
  const log: string[] = [];
  const members = createNetFetch({
    request,
    resolveProxy,
    log: (line) => log.push(line),
    maxBytes,
  });
  const page = new AbortController();
  const { signal } = page;
  return {
    log,
    page,
    netFetch: (url: string, responseType?: string) =>
      members.netFetch(signal, { url, responseType }),
    open: (url: string, start: unknown = 0) => members.fileFetchOpen(signal, url, start),
    read: (id: number, asker = signal) => members.fileFetchRead(asker, id),
  };
}

it('answers in the form that was asked for', async () => {
  const json = { headers: { 'content-type': 'application/json' }, text: '{"name":"Мама"}' };
  const { url } = await serve({
    '/json': json,
    '/page': { text: '<html>' },
    '/endless': { text: `[${'{},'.repeat(2_000_000)}{}]` },
    '/gone': { status: 404, text: '{"why":"expired"}' },
    '/empty': { status: 503 },
  });
  const { netFetch } = makeFetch();
  const text = '{"name":"Мама"}';
  expect(await netFetch(` ${url}/json `)).toEqual({
    ok: true,
    status: 200,
    json: { name: 'Мама' },
  });
  expect(await netFetch(`${url}/json`, 'text')).toEqual({ ok: true, status: 200, text });
  expect(await netFetch(`${url}/json`, 'arrayBuffer')).toEqual({
    ...{ ok: true, status: 200, contentType: 'application/json' },
    base64: Buffer.from(text).toString('base64'),
  });
  expect(await netFetch(`${url}/page`)).toEqual({
    ...{ ok: false, error: 'Invalid JSON from Telegram', text: '<html>' },
  });
  expect(await netFetch(`${url}/endless`)).toMatchObject({
    ok: false,
    error: 'Invalid JSON from Telegram',
  });
  expect(await netFetch(`${url}/gone`)).toEqual({
    ...{ ok: false, status: 404, error: 'HTTP 404: {"why":"expired"}' },
    ...{ json: { why: 'expired' }, text: '{"why":"expired"}' },
  });
  expect(await netFetch(`${url}/empty`)).toEqual({
    ...{ ok: false, status: 503, error: 'HTTP 503', text: '' },
  });
});

it('keeps a bot’s token out of the log when a server repeats the address', async () => {
  const path = `/bot12345678:${'x'.repeat(30)}/getMe`;
  const { url } = await serve({ [path]: { status: 404, text: `Cannot GET ${path}` } });
  const { netFetch, log } = makeFetch();
  await netFetch(url + path);
  expect(log.at(-1)).toMatch(/HTTP 404 Cannot GET \/bot\[redacted token\]\/getMe$/);
});

it('reaches nothing at home, neither by address nor by redirect', async () => {
  const home = createServer();
  const connected = vi.fn();
  home.on('connection', connected);
  await new Promise<void>((resolve) => home.listen(0, '127.0.0.1', resolve));
  const { port } = home.address() as { port: number };
  const router = `http://[::ffff:127.0.0.1]:${port}/`;
  const moved = (location: string) => ({ status: 302, headers: { location } });
  const server = await serve({ '/moved': moved('/again'), '/again': moved(router) });
  const { netFetch, open } = makeFetch();

  expect(await netFetch(router)).toEqual({ ok: false, error: 'URL not allowed' });
  expect(await open(router)).toMatchObject({ ok: false, problem: 'refused' });
  expect(await netFetch(`${server.url}/moved`)).toMatchObject({ ok: false, status: 302 });
  expect(await open(`${server.url}/moved`)).toMatchObject({ ok: false, problem: 'refused' });
  expect(connected).not.toHaveBeenCalled();
  home.close();
});

it('asks plainly when the platform’s client fails, and then follows no redirect', async () => {
  const server = await serve({
    '/film': { size: 10 },
    '/moved': { status: 302, headers: { location: '/film' } },
  });
  // Node.js itself knows nothing of the names that tests use.
  const lookup = (_host: string, _options: object, answer: (...found: unknown[]) => void) =>
    answer(null, [{ address: '127.0.0.1', family: 4 }]);
  vi.spyOn(dns, 'lookup').mockImplementation(lookup as never);
  const nowhere = createRequest(() => ['--host-resolver-rules=MAP * ~NOTFOUND']);
  const { netFetch, open } = makeFetch({ request: nowhere });
  expect(await open(`${server.url}/film`)).toMatchObject({ ok: true, size: 10 });
  expect(await netFetch(`${server.url}/moved`)).toMatchObject({ ok: false, status: 302 });
  expect(await open(`${server.url}/moved`)).toMatchObject({ ok: false, problem: 'network' });
  expect(server.asked()).toEqual(['/film', '/moved', '/moved']);
});

it('cuts off a body that is too large, and asks for it only once', async () => {
  const server = await serve({ '/fits': { size: 200_000 }, '/more': { size: 200_001 } });
  const { netFetch } = makeFetch({ maxBytes: 200_000 });
  expect(await netFetch(`${server.url}/fits`, 'arrayBuffer')).toMatchObject({ ok: true });
  const answer = await netFetch(`${server.url}/more`, 'arrayBuffer');
  expect(answer).toEqual({ ok: false, error: 'response too large' });
  expect(server.asked()).toEqual(['/fits', '/more']);
});

it('hands a file over in pieces, to the page that has opened it', async () => {
  const size = 3_000_001;
  const headers = { 'content-type': 'video/mp4' };
  const { url } = await serve({ '/film': { size, headers } });
  const { open, read } = makeFetch();
  const opened = await open(`${url}/film`);
  expect(opened).toMatchObject({ ok: true, status: 200, contentType: 'video/mp4', size });
  const id = opened.ok ? opened.id : 0;
  expect(await read(id, new AbortController().signal)).toMatchObject({ ok: false });
  let received = 0;
  for (let isLast = false; !isLast; ) {
    const piece = await read(id);
    if (!piece.ok) throw new Error(piece.error);
    for (const byte of piece.bytes) if (byte !== (received++ & 255)) throw new Error('wrong byte');
    isLast = piece.isLast;
  }
  expect(received).toBe(size);
  expect(await read(id)).toMatchObject({ ok: false });
});

it('asks only for what a page doesn’t have yet', async () => {
  const { url } = await serve({ '/film': { size: 1_000, hasRanges: true } });
  const { open, read } = makeFetch();
  const opened = await open(`${url}/film`, 700);
  expect(opened).toMatchObject({ ok: true, status: 206, size: 300 });
  expect(await read(opened.ok ? opened.id : 0)).toMatchObject({
    bytes: { length: 300, 0: 700 & 255 },
  });
  expect(await open(`${url}/film`, 1_000)).toMatchObject({ ok: false, status: 416 });
  expect(await open(`${url}/film`, -1)).toMatchObject({ ok: false, problem: 'refused' });
});

it('hangs up when the page goes', async () => {
  const server = await serve({ '/film': { size: 3_000_000, silentAt: 100_000 } });
  const { open, read, page } = makeFetch();
  const opened = await open(`${server.url}/film`);
  const id = opened.ok ? opened.id : 0;
  page.abort();
  await expect.poll(() => server.open()).toBe(0);
  expect(await read(id)).toMatchObject({ ok: false });
});

it('gives up on silence, and not on a slow line or a slow reader', async () => {
  const { port } = await serve({
    '/slow': { size: 1_000_000, gapMs: 100 },
    '/silent': { size: 1_000_000, silentAt: 100_000 },
  });
  const client = { ...plainClient, silenceLimitMs: 1_000 };
  const slow = await startDownload(client, `http://127.0.0.1:${port}/slow`);
  let received = 0;
  for (let piece = await slow.read(); piece; piece = await slow.read()) {
    if (received === 0) await setTimeout(1_200);
    received += piece.length;
  }
  expect(received).toBe(1_000_000);
  const silent = await startDownload(client, `http://127.0.0.1:${port}/silent`);
  const readOn = async () => {
    while (await silent.read());
  };
  await expect(readOn()).rejects.toThrow('timeout');
});
