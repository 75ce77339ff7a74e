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
 * - `size`: that many bytes, each the lowest byte of its own position.
 * - `isUntold`: the size isn't named beforehand.
 * - `silentAt`: behind this many bytes the server falls silent.
 * - `endsAt`: behind this many bytes the line breaks.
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
    url: `http://files.household.test:${port}`,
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
  { status = 200, headers = {}, text, base64, size = 0, isUntold, silentAt, endsAt, gapMs = 0 },
  response,
) {
  const body = bodyOf(text, base64);
  const length = body?.length ?? size;
  response.writeHead(status, {
    'access-control-allow-origin': '*',
    ...(isUntold ? {} : { 'content-length': length }),
    ...headers,
  });
  if (body) {
    response.end(body);
    return;
  }
  // A broken line is what some tests want to see.
  await pipeline(Readable.from(pieces({ size, silentAt, endsAt, gapMs })), response).catch(
    () => {},
  );
}

function bodyOf(text, base64) {
  if (base64 !== undefined) return Buffer.from(base64, 'base64');
  return text === undefined ? null : Buffer.from(text);
}

async function* pieces({ size, silentAt, endsAt, gapMs }) {
  // All pieces look the same, because the pattern fits into them without a rest.
  const piece = Buffer.alloc(
    PIECE_BYTES,
    Uint8Array.from({ length: 256 }, (_, byte) => byte),
  );
  const stop = silentAt ?? endsAt ?? size;
  for (let sent = 0; sent < stop; sent += PIECE_BYTES) {
    yield piece.subarray(0, Math.min(PIECE_BYTES, stop - sent));
    if (gapMs) await sleep(gapMs);
  }
  if (silentAt !== undefined) await new Promise(() => {});
  if (endsAt !== undefined) throw new Error('the line breaks');
}
