import { readFile } from 'node:fs/promises';
import { hostname, networkInterfaces, release, type } from 'node:os';
import { join } from 'node:path';
import type { HostHandlers } from '../../common/bridge';
import { REPORT_URL } from '../../common/build';
import { createRadar, type RadarPorts } from '../../common/radar/radar';
import { RADAR_TARGETS } from '../../common/radar/targets';
import { patiently, replaceFile } from '../files/replace-file';
import type { PlatformRequest } from '../net/http-clients';
import { createReach } from './reach';

const SEND_LIMIT_MS = 8_000;
const SYSTEMS: Partial<Record<string, string>> = { win32: 'Windows', darwin: 'macOS' };

const VPN =
  /wireguard|wg\d|tap-|tun\d|\bvpn\b|amnezia|hiddify|nekoray|sing-box|xray|clash|outline|openvpn|radmin/i;

interface HostRadarOptions extends Partial<Pick<RadarPorts, 'targets' | 'now' | 'after'>> {
  /** The identity's folder in the user's documents. */
  folder: string;
  request: PlatformRequest;
  log: (text: string) => void;
  /** Where reports go; "" where nobody receives them. */
  reportUrl?: string;
  /** This computer's network interfaces by name. */
  interfaces?: () => object;
}

type RadarHandlers = HostHandlers<
  'radarGetStatus' | 'radarProbe' | 'radarSetEnabled' | 'radarSetAccount'
>;

/** The network radar of a desktop, which goes on measuring while the window is closed. */
export function createHostRadar({
  folder,
  request,
  log,
  reportUrl = REPORT_URL,
  targets = RADAR_TARGETS,
  interfaces = networkInterfaces,
  now = Date.now,
  after = quietly,
}: HostRadarOptions) {
  const path = join(folder, 'radar.json');
  const { reach, postRadarReport } = createReach(request);
  const radar = createRadar({
    platform: 'desktop',
    targets,
    describeDevice: (account) => ({
      who: account ? `${account} (ПК ${hostname()})` : `ПК ${hostname()}`,
      operator: `ПК ${SYSTEMS[process.platform] ?? 'Linux'}`,
      model: `ПК ${hostname()} ${type()} ${release()}`,
      isVpn: hasVpnInterface(interfaces),
      platformLabel: 'RuredazIdar ПК',
    }),
    reach,
    send: reportUrl ? (report, signal) => postRadarReport(reportUrl, report, signal) : null,
    sendLimitMs: SEND_LIMIT_MS,
    load: async () => JSON.parse(await patiently(() => readFile(path, 'utf8'))),
    save: (state) => replaceFile(path, JSON.stringify(state, null, 1)),
    now,
    after,
    onRun({ verdict, reason, isSent, queue, flushed }) {
      const report = reason ? `reason=${reason} ${isSent ? 'sent' : 'queued'}` : '(тихо)';
      log(`${verdict} ${report} queue=${queue} flushed=${flushed}`);
    },
    onFailure: (what, error) => log(`${what} fail ${error}`),
  });

  const handlers: RadarHandlers = {
    radarGetStatus: radar.status,
    radarProbe: radar.probe,
    radarSetEnabled(on) {
      const enabled = on !== false;
      radar.setEnabled(enabled);
      return { ok: true, enabled };
    },
    radarSetAccount(account) {
      radar.setAccount(typeof account === 'string' ? account : '');
      return { ok: true };
    },
  };

  return {
    handlers,
    start(enabled: boolean, account: string): void {
      radar.setAccount(account);
      radar.setEnabled(enabled);
      log(`init enabled=${enabled} account=${account || '-'}`);
    },
    stop: () => radar.setEnabled(false),
  };
}

/** A VPN hides the network that is to be measured. */
function hasVpnInterface(interfaces: () => object): boolean {
  try {
    return Object.keys(interfaces()).some((name) => VPN.test(name));
  } catch {
    return false;
  }
}

/** Nobody's process has to stay for this. */
function quietly(delayMs: number, callback: () => void): () => void {
  const timer = setTimeout(callback, delayMs).unref();
  return () => clearTimeout(timer);
}
