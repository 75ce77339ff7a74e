import { randomInt } from 'node:crypto';
import { createServer } from 'node:net';

// Below the range that Linux lends to outgoing connections: a port stays free for a server that
// is stopped and started again on it.
const LOWEST = 20_000;
const HIGHEST = 32_000;

/** Ports that nobody listens on at this moment, all different. */
export async function freePorts(count) {
  const ports = new Set();
  while (ports.size < count) {
    const port = randomInt(LOWEST, HIGHEST);
    if (await isFree(port)) ports.add(port);
  }
  return [...ports];
}

function isFree(port) {
  return new Promise((resolve) => {
    const probe = createServer();
    probe.once('error', () => resolve(false));
    probe.listen(port, '127.0.0.1', () => probe.close(() => resolve(true)));
  });
}
