// Gives the tests that run in Chromium a hold on servers that run here, in the test runner.
// src/platform/testing/servers.ts is the other end.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ensureCertificate } from './certificate.mjs';
import { startFileServer } from './file-server.mjs';
import { startHousehold } from './household.mjs';
import { startRelay } from './relay.mjs';

/** Every server's name leads to this machine; the port tells which server is meant. */
export const HOUSEHOLD_FLAGS = [
  '--host-resolver-rules=MAP household.test 127.0.0.1, MAP *.household.test 127.0.0.1',
  '--ignore-certificate-errors',
];

const held = new Map();
let shared = null;

/**
 * Calls `method` of a server or link that the browser holds by its handle. Results with methods
 * of their own stay here, and the browser gets a handle to them with their plain values.
 */
export async function household(_context, handle, method, ...args) {
  if (method === 'start') return hold(await startHousehold(...args));
  if (method === 'files') return hold(await startFileServer(...args));
  if (method === 'secure files') return hold(await startSecureFileServer(...args));
  if (method === 'relay') return hold(await startRelay());
  if (method === 'memory') return chromiumMemoryMb();
  if (method === 'shared') {
    shared ??= startHousehold().then(hold);
    return shared;
  }
  return hold(await held.get(handle)[method](...args));
}

/** Ends every server with its run. Sockets that are still open would keep Node.js from exiting. */
export const householdPlugin = {
  name: 'household',
  configureVitest({ vitest }) {
    vitest.onClose(() => Promise.all([...held.values()].map((server) => server.stop?.())));
  },
};

async function startSecureFileServer(answers) {
  const folder = mkdtempSync(join(tmpdir(), 'household-files-'));
  const { cert, key } = await ensureCertificate(folder, 'household.test');
  const identity = { cert: readFileSync(cert), key: readFileSync(key) };
  rmSync(folder, { recursive: true });
  return startFileServer(answers, identity);
}

function hold(result) {
  const entries = Object.entries(result ?? {});
  if (!entries.some(([, value]) => typeof value === 'function')) return result;
  const handle = `household-${held.size + 1}`;
  held.set(handle, result);
  return {
    ...Object.fromEntries(entries.filter(([, value]) => typeof value !== 'function')),
    handle,
  };
}

/** What the Chromium of this run holds in memory, with all its processes. */
function chromiumMemoryMb() {
  const list = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,comm='], { encoding: 'utf8' });
  const processes = list.split('\n').map((line) => line.trim().split(/\s+/));
  const tree = [String(process.pid)];
  for (const parent of tree) {
    for (const [pid, ppid] of processes) if (pid && ppid === parent) tree.push(pid);
  }
  const browser = processes.filter(([pid, , name]) => tree.includes(pid) && /chrom/i.test(name));
  const kilobytes = browser.map(([pid]) => {
    const memory = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8');
    return Number(/^Pss: +(\d+)/m.exec(memory)?.[1]);
  });
  return kilobytes.reduce((sum, size) => sum + size, 0) / 1024;
}
