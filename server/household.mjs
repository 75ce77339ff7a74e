// One household's own server on this machine: Prosody for the XMPP side, coturn for calls.
// Every run has ports and a folder of its own, so any number of them runs side by side.
import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { ensureCertificate } from './certificate.mjs';
import { startProgram } from './child.mjs';
import { callControl } from './control.mjs';
import { openLink } from './link.mjs';
import { freePorts } from './ports.mjs';
import { prosodyConfig } from './prosody-config.mjs';

const DOMAIN = 'household.test';

const START_LIMIT_MS = 20_000;

/** `SERVER=frugal` or `SERVER=generous` makes every server of a run this one, whoever starts it. */
const { SERVER } = process.env;

/**
 * Starts a server and resolves when it takes logins.
 *
 * - `folder`: keeps accounts and archives from run to run; without it they go with the server.
 * - `turn`: also start coturn, when it is installed.
 * - `relayBytesPerSecond`: what coturn carries of each connection, in each direction; it drops the rest.
 * - `maxFileBytes`: what an uploaded file may have.
 * - `isFrugal`: like the servers that families have. Each connection may send 10 KB a second, a day's
 *   uploads have a limit, and what is older than a week goes.
 * - `masterPassword`: whoever knows it may delete any cabin.
 * - `without`: modules of Prosody that it lacks, and `consider_websocket_secure` for the option.
 *
 * @typedef {{ turn?: boolean, relayBytesPerSecond?: number, maxFileBytes?: number, isFrugal?: boolean, masterPassword?: string,
 *   without?: string[] }} Kind
 * @param {Kind & { folder?: string }} [options]
 */
export async function startHousehold({ folder, turn = false, ...kind } = {}) {
  const isFrugal = SERVER ? SERVER === 'frugal' : kind.isFrugal;
  const home = folder ? resolve(folder) : await mkdtemp(join(tmpdir(), 'household-'));
  await mkdir(join(home, 'data'), { recursive: true, mode: 0o700 });
  const certificate = await ensureCertificate(home, DOMAIN);
  const controlToken = randomBytes(16).toString('hex');
  const turnSecret = turn ? randomBytes(16).toString('hex') : null;

  const ports = await choosePorts();
  let prosody = await startProsody();
  let coturn = turnSecret ? startCoturn(home, ports, turnSecret, kind) : null;
  const links = new Set();

  // Also when nobody called `stop`: a temporary folder goes with this process at the latest.
  const leaveNothing = () => {
    prosody.kill();
    coturn?.kill();
    if (!folder) rmSync(home, { recursive: true, force: true });
  };
  process.once('exit', leaveNothing);

  const control = (action, details = {}) =>
    callControl({ http: ports.http, domain: DOMAIN }, controlToken, action, details);

  return {
    domain: DOMAIN,
    folder: home,
    ports,
    certificate,
    wsUrl: `wss://${DOMAIN}:${ports.https}/xmpp-websocket`,
    /** The same without encryption, for what a client does then. */
    plainWsUrl: `ws://${DOMAIN}:${ports.http}/xmpp-websocket`,
    /** What a Chromium needs to find this server under its name and to accept its certificate. */
    chromiumFlags: chromiumFlags(ports.https, certificate.fingerprint),

    /** Makes an account, or gives an existing one this password. */
    addAccount: (user, password) => control('addAccount', { user, password }),
    /** Puts contacts ({ jid, name?, subscription? }) on a roster; online clients get the push. */
    addContacts: (user, contacts) => control('addContacts', { user, contacts }),
    /** The account's sessions: { resource, hibernating }. A hibernating one waits to be resumed. */
    sessions: async (user) => asList((await control('sessions', { user })).list),
    /** Closes the account's sessions with a stream error and tells how many there were. */
    closeSessions: (user, condition) => control('closeSessions', { user, condition }),
    /**
     * Puts people ({ user, name }) on each other's lists, and all of them into a chat that none of
     * them owns, as servers do for those who are in one circle. Gives the chat's address.
     */
    addCircle: (title, people) => control('addCircle', { title, people }),
    /** Cleans up as in the night after so many days. */
    cleanUpAfter: (days) => control('cleanUpAfter', { days }),
    /** Delivers a stanza, from whatever address it names, to an account of this server. */
    deliver: (xml) => control('deliver', { xml }),

    /** A road to the server that can be cut, delayed and listened to. */
    async openLink(options) {
      const link = await openLink({ ports, certificate, domain: DOMAIN, ...options });
      links.add(link);
      // Files have a server name of their own, whose addresses name the usual port.
      const files = `MAP share.${DOMAIN}:${ports.https} 127.0.0.1:${link.port}`;
      return { ...link, chromiumFlags: chromiumFlags(link.port, certificate.fingerprint, files) };
    },

    /** Ends Prosody and keeps its data: 'SIGTERM' says goodbye to its clients, 'SIGKILL' doesn't. */
    stopProsody: (signal) => prosody.stop(signal),
    /** Brings it back on the same ports. */
    async startProsody() {
      if (!prosody.isRunning()) prosody = await startProsody();
    },

    /** The relay dies with all it carries, and another one stands in its place at once. */
    async replaceRelay() {
      await coturn?.stop('SIGKILL');
      coturn = turnSecret ? startCoturn(home, ports, turnSecret, kind) : null;
    },

    async stop() {
      await Promise.all([...links].map((link) => link.close()));
      await Promise.all([prosody.stop(), coturn?.stop()]);
      process.removeListener('exit', leaveNothing);
      if (!folder) await rm(home, { recursive: true, force: true });
    },
  };

  async function startProsody() {
    const config = join(home, 'prosody.cfg.lua');
    const secrets = { certificate, controlToken, turnSecret };
    const settings = { folder: home, domain: DOMAIN, ports, ...kind, isFrugal, ...secrets };
    await writeFile(config, prosodyConfig(settings), { mode: 0o600 });
    const program = startProgram('prosody', ['--config', config, '-F'], { cwd: home });
    const deadline = Date.now() + START_LIMIT_MS;
    while (program.isRunning() && Date.now() < deadline) {
      if (await isReady(ports, controlToken)) return program;
      await sleep(20);
    }
    await program.stop('SIGKILL');
    const log = await readFile(join(home, 'prosody.log'), 'utf8').catch(() => '');
    throw new Error(`Prosody did not start.\n${program.output()}\n${log.slice(-3_000)}`);
  }
}

async function choosePorts() {
  const [http, https, turn] = await freePorts(3);
  return { http, https, turn };
}

async function isReady(ports, controlToken) {
  try {
    return await callControl({ http: ports.http, domain: DOMAIN }, controlToken, 'ping');
  } catch {
    return false;
  }
}

function startCoturn(home, ports, secret, { relayBytesPerSecond = 0 }) {
  const files = [
    `--log-file=${join(home, 'turn.log')}`,
    '--simple-log',
    `--pidfile=${home}/turn.pid`,
  ];
  const addresses = ['--listening-ip=127.0.0.1', '--relay-ip=127.0.0.1', '--allow-loopback-peers'];
  const access = [
    ...['--use-auth-secret', `--static-auth-secret=${secret}`, `--realm=${DOMAIN}`],
    // Calls need none, and it would lead to every device near the server.
    '--no-tcp-relay',
  ];
  return startProgram('turnserver', [
    ...['-n', `--listening-port=${ports.turn}`, '--no-tls', '--no-dtls', '--no-cli'],
    `--userdb=${join(home, 'turn.db')}`,
    ...[...files, ...addresses, ...access, `--max-bps=${relayBytesPerSecond}`],
  ]);
}

function chromiumFlags(httpsPort, fingerprint, ...firstRules) {
  const rules = [
    ...firstRules,
    `MAP ${DOMAIN}:443 127.0.0.1:${httpsPort}`,
    `MAP ${DOMAIN} 127.0.0.1`,
    `MAP *.${DOMAIN} 127.0.0.1`,
  ];
  return [
    `--host-resolver-rules=${rules.join(', ')}`,
    `--ignore-certificate-errors-spki-list=${fingerprint}`,
  ];
}

/** Prosody writes an empty list as an empty record. */
function asList(value) {
  return Array.isArray(value) ? value : [];
}
