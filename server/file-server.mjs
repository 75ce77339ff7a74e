import { once } from 'node:events';
import { createServer as createPlain } from 'node:http';
import { createServer as createSecure } from 'node:https';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';

const PIECE_BYTES = 1 << 16;

/**
 * A web server that gives each path the answer that a test has laid down, for its very query or for
 * any:
 *
 * - `status`, `headers`, `text`: what they say; 200 without a status.
 * - `base64`: bytes instead of a text.
 * - `hasRanges`: whoever names a first byte gets only what begins there.
 * - `size`: that many bytes, each the lowest byte of its own position.
 * - `isUntold`: the size isn't named beforehand.
 * - `silentAt`: behind this many bytes the server falls silent.
 * - `endsAt`: behind this many bytes the line breaks, but only for those who begin with the first.
 * - `gapMs`: the time between two pieces of 64 KiB.
 *
 * With a certificate and its key it speaks HTTPS.
 *
 * @param {Record<string, object>} answers
 * @param {{ cert: Buffer, key: Buffer }} [identity]
 */
export async function startFileServer(answers, identity) {
  /** @type {string[]} */
  const asked = [];
  const open = new Set();
  let connections = 0;
  const server = identity ? createSecure(identity) : createPlain();
  server.on('request', (request, response) => {
    const path = request.url ?? '';
    asked.push(path);
    void answer(
      answers[path] ?? answers[path.split('?')[0] ?? ''] ?? { status: 404, text: 'no such file' },
      Number(/^bytes=(\d+)-$/.exec(request.headers.range ?? '')?.[1] ?? 0),
      response,
    );
  });
  server.on('connection', (socket) => {
    connections++;
    open.add(socket);
    socket.on('close', () => open.delete(socket));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = /** @type {import('node:net').AddressInfo} */ (server.address());
  return {
    port,
    url: `${identity ? 'https' : 'http'}://files.household.test:${port}`,
    /** The paths that were asked for, in order. */
    asked: () => [...asked],
    /** All that have ever reached this server, also without a request. */
    connections: () => connections,
    /** Those of them that still stand. */
    open: () => open.size,
    async stop() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}

async function answer(
  { status = 200, headers = {}, text, base64, size = 0, isUntold, hasRanges, ...line },
  wishedStart,
  response,
) {
  const body = bodyOf(text, base64) ?? patternOf(size);
  const start = hasRanges ? wishedStart : 0;
  if (start > 0 && start >= body.length) {
    response.writeHead(416).end();
    return;
  }
  response.writeHead(start > 0 ? 206 : status, {
    'access-control-allow-origin': '*',
    ...(isUntold ? {} : { 'content-length': body.length - start }),
    ...(hasRanges && { 'accept-ranges': 'bytes' }),
    ...(start > 0 && { 'content-range': `bytes ${start}-${body.length - 1}/${body.length}` }),
    ...headers,
  });
  // A broken line is what some tests want to see.
  await pipeline(Readable.from(pieces(body, start, line)), response).catch(() => {});
}

function bodyOf(text, base64) {
  if (base64 !== undefined) return Buffer.from(base64, 'base64');
  return text === undefined ? null : Buffer.from(text);
}

const PATTERN = Buffer.alloc(
  PIECE_BYTES + 256,
  Uint8Array.from({ length: 256 }, (_, byte) => byte),
);

/** Each byte tells its position. It may be longer than any memory. */
function patternOf(size) {
  return {
    length: size,
    subarray: (start, end) => PATTERN.subarray(start % 256, (start % 256) + end - start),
  };
}

async function* pieces(body, start, { silentAt, endsAt, gapMs = 0 }) {
  const breaksAt = start === 0 ? endsAt : undefined;
  const stop = silentAt ?? breaksAt ?? body.length;
  for (let sent = start; sent < stop; sent += PIECE_BYTES) {
    yield body.subarray(sent, Math.min(sent + PIECE_BYTES, stop));
    if (gapMs) await sleep(gapMs);
  }
  if (silentAt !== undefined) await new Promise(() => {});
  if (breaksAt !== undefined) throw new Error('the line breaks');
}
