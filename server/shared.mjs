// One server for everything that `npm start` opens: the first start brings it up, later ones join
// it, and it ends a moment after the last has left.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, open, readFile, rm } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import { join, relative, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { isProgramInstalled } from './child.mjs';
import { startHousehold } from './household.mjs';

const DEFAULT_FOLDER = fileURLToPath(new URL('../.local/server', import.meta.url));
const JOIN_LIMIT_MS = 20_000;
const LINGER_MS = 3_000;

/** For a newcomer's first login. The server listens on this machine only. */
export const NEWCOMERS = [
  { user: 'mama', password: 'household', name: 'Мама' },
  { user: 'papa', password: 'household', name: 'Папа' },
];

/** The Debian packages without which no server runs here. */
export function missingPackages() {
  if (isProgramInstalled('prosody')) return [];
  return isProgramInstalled('turnserver') ? ['prosody'] : ['prosody', 'coturn'];
}

/**
 * Joins the server of this folder, or starts it first. Its answer has the server's `domain`,
 * `wsUrl`, `chromiumFlags`, `certificate`, `accounts`, and `leave()`; ending this process leaves too.
 */
export async function joinHousehold({ folder = DEFAULT_FOLDER } = {}) {
  const deadline = Date.now() + JOIN_LIMIT_MS;
  let starter = null;
  while (Date.now() < deadline) {
    const joined = await enter(folder);
    if (joined) return joined;
    starter ??= await startInBackground(folder);
    if (starter.exitCode) break;
    await sleep(50);
  }
  const log = await readFile(join(folder, 'server.log'), 'utf8').catch(() => '');
  throw new Error(`The local server did not start.\n${log.slice(-3_000)}`);
}

/**
 * Serves this folder until `stop()`, or, with `untilLeft`, until nobody uses it any more.
 * Resolves to null when another process serves it already.
 */
export async function serveHousehold({ folder = DEFAULT_FOLDER, untilLeft = false } = {}) {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const guests = new Set();
  let lingering = null;
  let description = null;
  let end;
  const ended = new Promise((resolve) => {
    end = resolve;
  });

  const door = await openDoor(folder, (guest) => {
    guests.add(guest);
    clearTimeout(lingering);
    if (description) guest.write(description);
    guest.on('error', () => {});
    guest.on('close', () => {
      guests.delete(guest);
      if (untilLeft && guests.size === 0) lingering = setTimeout(end, LINGER_MS);
    });
  });
  if (!door) return null;

  const server = await startHousehold({ folder, turn: isProgramInstalled('turnserver') });
  for (const { user, password } of NEWCOMERS) await server.addAccount(user, password);
  const [mama, papa] = NEWCOMERS.map(({ user, name }) => ({
    name,
    jid: `${user}@${server.domain}`,
  }));
  await server.addContacts('mama', [papa]);
  await server.addContacts('papa', [mama]);
  description = `${JSON.stringify({ ...server, accounts: NEWCOMERS })}\n`;
  for (const guest of guests) guest.write(description);

  return {
    server,
    ended,
    async stop() {
      clearTimeout(lingering);
      door.close();
      for (const guest of guests) guest.destroy();
      await server.stop();
      end();
    },
  };
}

async function enter(folder) {
  const line = connect(doorOf(folder));
  try {
    await once(line, 'connect');
    let text = '';
    for await (const chunk of line.setEncoding('utf8').iterator({ destroyOnReturn: false })) {
      text += chunk;
      if (text.endsWith('\n')) break;
    }
    if (!text.endsWith('\n')) return null;
    line.on('error', () => {});
    line.unref();
    return { ...JSON.parse(text), leave: () => line.destroy() };
  } catch {
    return null;
  }
}

async function startInBackground(folder) {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const log = await open(join(folder, 'server.log'), 'w', 0o600);
  const program = fileURLToPath(new URL('./run.mjs', import.meta.url));
  const child = spawn(process.execPath, [program, '--until-left', `--folder=${folder}`], {
    detached: true,
    stdio: ['ignore', log.fd, log.fd],
  });
  child.unref();
  await log.close();
  return child;
}

/** Only one process can stand at the door; a dead one's is taken over. */
async function openDoor(folder, onGuest) {
  const path = doorOf(folder);
  for (const isLastTry of [false, true]) {
    const door = createServer(onGuest);
    door.listen(path);
    try {
      await once(door, 'listening');
      return door;
    } catch (error) {
      if (error.code !== 'EADDRINUSE' || isLastTry) throw error;
    }
    const probe = connect(path);
    const isServed = await once(probe, 'connect').then(
      () => true,
      () => false,
    );
    probe.destroy();
    if (isServed) return null;
    await rm(path, { force: true });
  }
}

/** A socket's path may have about 100 characters, so the shorter way to it is taken. */
function doorOf(folder) {
  const full = join(resolve(folder), 'door');
  const short = relative(process.cwd(), full);
  return short && short.length < full.length ? short : full;
}
