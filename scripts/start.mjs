// `npm start`: from a fresh clone to the open application. `--as NAME` opens a separate copy with
// a profile of its own. Only Node.js itself may be needed until the packages are there.
import { spawn, spawnSync } from 'node:child_process';
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  statSync,
} from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { parseArgs } from 'node:util';
import { isOwnPage } from './own-page.mjs';
import { installPackages } from './packages.mjs';

const ROOT = fileURLToPath(new URL('..', import.meta.url));
/** Not the folders of `npm run build`: what is open must not lose its files to another build. */
const APP_FOLDER = join(ROOT, '.local', 'app');
const OLD_BUILD_AGE_MS = 7 * 24 * 3_600_000;
const { values } = parseArgs({ options: { as: { type: 'string' } } });
const copy = values.as ?? 'main';
if (!/^[\p{L}\p{N}_-]{1,40}$/u.test(copy)) {
  stop('A copy is named with letters, digits, "-" and "_", for example: npm start -- --as papa');
}

process.chdir(ROOT);
installPackages();
checkLocalFolder();
const { loadEnv } = await import('vite');
const { findChromium } = await import('./chromium.mjs');
const { joinHousehold, missingPackages } = await import('../server/shared.mjs');

const ownDomain = loadEnv('production', ROOT, 'VITE_').VITE_XMPP_DOMAIN;
const hasDisplay =
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
const electron = hasDisplay ? findElectron() : null;

const server = ownDomain ? null : await startServer();
if (server) {
  const { user, password } =
    server.accounts.find((account) => account.user === copy) ?? server.accounts[0];
  console.log(`Log in as ${user}, password ${password}, domain ${server.domain}.`);
}
const isOpen = hasDisplay && (electron || hasChromium());
process.exit(isOpen ? await openApplication() : await serveBrowserBuild());

/** After a start as root the folder is root's, and everybody else would fail in the middle. */
function checkLocalFolder() {
  const folder = join(ROOT, '.local');
  try {
    mkdirSync(folder, { recursive: true });
    for (const name of ['', ...readdirSync(folder)]) accessSync(join(folder, name), constants.W_OK);
  } catch {
    stop(`${folder} belongs to another user. Give it back: sudo chown -R "$USER" '${folder}'`);
  }
}

/** Its package comes without the program, which is fetched once. */
function findElectron() {
  const folder = join(ROOT, 'node_modules', 'electron');
  if (!existsSync(join(folder, 'dist'))) console.log('Fetching Electron …');
  const fetched = spawnSync(process.execPath, [join(folder, 'install.js')], { stdio: 'ignore' });
  if (fetched.status !== 0) {
    console.log('It can’t be had here; an installed Chromium takes its place.');
    return null;
  }
  const program = spawnSync(process.execPath, ['-p', 'require("electron")'], { encoding: 'utf8' });
  return existsSync(program.stdout.trim()) ? program.stdout.trim() : null;
}

function hasChromium() {
  return (
    findChromium() !== null || (installSystemPackages(['chromium']) && findChromium() !== null)
  );
}

async function startServer() {
  const missing = missingPackages();
  if (missing.length > 0 && !installSystemPackages(missing)) {
    console.log('Without them there is no server on this machine; the login form takes any other.');
    return null;
  }
  try {
    return await joinHousehold();
  } catch (error) {
    console.error(String(error));
    return null;
  }
}

/** Root can install them; everyone else gets the command. */
function installSystemPackages(names) {
  const isRoot = process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');
  if (isRoot) {
    console.log(`Installing ${names.join(', ')} …`);
    const run = (...args) => spawnSync('apt-get', args, { stdio: 'inherit' }).status === 0;
    if (run('update') && run('install', '--yes', ...names)) return true;
  }
  console.log(`Missing: ${names.join(', ')}. On Debian: sudo apt-get install ${names.join(' ')}`);
  return false;
}

/**
 * An application that is open may still load files of an older build, so those stay for a while.
 * Vite names them by their content and writes every present one anew.
 */
async function buildIntoAppFolder(runtime) {
  const { buildApp } = await import('./build.mjs');
  await buildApp({ folder: APP_FOLDER, runtime, keepOld: true });
  const assets = join(APP_FOLDER, 'dist', 'assets');
  for (const name of readdirSync(assets)) {
    const file = join(assets, name);
    if (Date.now() - statSync(file).mtimeMs > OLD_BUILD_AGE_MS) rmSync(file);
  }
}

async function openApplication() {
  await buildIntoAppFolder(electron ? 'electron' : 'desktop');
  const flags = [
    ...(server?.chromiumFlags ?? []),
    ...(electron && process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
  // With a server of the household's own the profile is a real one and lies where real ones do.
  const isTrial = values.as !== undefined || server !== null;
  const env = {
    ...process.env,
    ORVANTA_PAGE: pathToFileURL(join(APP_FOLDER, 'dist', 'index.html')).href,
    ...(isTrial && { ORVANTA_HOME: join(ROOT, '.local', 'copies', copy) }),
    ...(server && { NODE_EXTRA_CA_CERTS: server.certificate.cert }),
  };
  const program = join(APP_FOLDER, 'dist-host', 'main.cjs');
  const child = spawn(electron ?? process.execPath, [program, ...flags], {
    env,
    stdio: 'inherit',
  });
  // The application ends in its own time; it still writes what is pending.
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill('SIGTERM'));
  return new Promise((resolve) => child.on('exit', (code) => resolve(code ?? 1)));
}

/** Where no window can open, a browser on this machine or at the end of a tunnel takes its place. */
async function serveBrowserBuild() {
  const { preview } = await import('vite');
  const { buildClient } = await import('./build.mjs');
  const path = '/xmpp-websocket';
  if (server) process.env.VITE_XMPP_WS_URL = path;
  const outDir = join(APP_FOLDER, 'dist');
  await buildClient(outDir);
  const proxy = server && {
    [path]: {
      target: `http://127.0.0.1:${server.ports.http}`,
      ws: true,
      headers: { host: server.domain },
      bypass: ({ headers }) => (isOwnPage(headers) ? null : false),
    },
  };
  const site = await preview({
    root: ROOT,
    // It would print a trace for every browser that closes.
    logLevel: 'silent',
    build: { outDir },
    preview: { host: '127.0.0.1', port: 5173, strictPort: false, proxy: proxy ?? undefined },
  });
  console.log(`No window can open here. In a browser: ${site.resolvedUrls?.local[0]}`);
  return new Promise(() => {});
}

function stop(reason) {
  console.error(reason);
  process.exit(1);
}
