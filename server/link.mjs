import { once } from 'node:events';
import { connect, createServer } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { createRecorder } from './recorder.mjs';

/**
 * Opens a port of its own whose connections run to the server through this process.
 *
 * - `latencyMs`: the round trip that the link adds; half of it each way.
 * - `record`: keep what passes, without the encryption of the line; see `heard()` and `carried()`.
 */
export async function openLink({ domain, ports, certificate, latencyMs = 0, record = false }) {
  const recorder = record ? await createRecorder(certificate, ports.http) : null;
  const target = recorder?.port ?? ports.https;
  const sockets = new Set();
  let oneWayMs = latencyMs / 2;
  let isCut = false;
  let place = 0;
  /** The gates that hold back what each side says. */
  const gates = { client: null, server: null };

  const server = createServer({ noDelay: true }, (near) => {
    if (isCut) {
      near.resetAndDestroy();
      return;
    }
    const far = connect({ port: target, host: '127.0.0.1', noDelay: true });
    carry(near, far, 'client');
    carry(far, near, 'server');
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  server.unref();

  return {
    wsUrl: `wss://${domain}:${server.address().port}/xmpp-websocket`,
    port: server.address().port,
    /** The line breaks: every connection is reset, and new ones are refused until `restore`. */
    cut() {
      isCut = true;
      for (const socket of sockets) reset(socket);
    },
    /** The cable is pulled: nobody hears anything any more, or nothing of one side; nobody is told. */
    freeze(from) {
      for (const side of from ? [from] : ['client', 'server']) gates[side] ??= makeGate();
    },
    /** The line is back. What a frozen connection had still to say arrives now. */
    restore() {
      isCut = false;
      thaw();
    },
    /** The device has another address now: what it had open is silent for good, and nobody is told. */
    move() {
      place += 1;
    },
    setLatency(ms) {
      oneWayMs = ms / 2;
    },
    /** What was said so far, one entry a WebSocket message: { from: 'client' | 'server', text }. */
    heard: () => recorder?.heard() ?? [],
    /** The bytes of everything else, such as files, both ways. */
    carried: () => recorder?.carried() ?? Buffer.alloc(0),
    async close() {
      thaw();
      for (const socket of sockets) socket.destroy();
      server.close();
      await recorder?.close();
    },
  };

  function thaw() {
    for (const side of ['client', 'server']) {
      gates[side]?.open();
      gates[side] = null;
    }
  }

  function carry(source, destination, side) {
    sockets.add(source);
    const openedAt = place;
    let order = Promise.resolve();
    const later = (action) => {
      const dueAt = performance.now() + oneWayMs;
      order = order.then(async () => {
        const restMs = dueAt - performance.now();
        if (restMs > 0) await sleep(restMs);
        while (gates[side]) await gates[side].opened;
        if (!destination.destroyed && openedAt === place) action();
      });
    };
    source.on('data', (chunk) => later(() => destination.write(chunk)));
    source.on('end', () => later(() => destination.end()));
    source.on('error', () => later(() => reset(destination)));
    source.on('close', () => {
      sockets.delete(source);
      later(() => destination.destroySoon());
    });
  }
}

/** Node.js never closes a socket that is reset while it says goodbye, and then can't exit. */
function reset(socket) {
  if (socket.writableEnded) socket.destroy();
  else socket.resetAndDestroy();
}

function makeGate() {
  let open;
  const opened = new Promise((resolve) => {
    open = resolve;
  });
  return { open, opened };
}
