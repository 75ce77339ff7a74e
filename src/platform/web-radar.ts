import { REPORT_URL } from '../common/build';
import { createRadar } from '../common/radar/radar';
import type { RadarReport } from '../common/radar/report';
import { BROWSER_RADAR_TARGETS } from '../common/radar/targets';
import { appLog } from './log';
import { readStoredJson, storedText } from './stored-text';

const STATE_KEY = 'ruredazidar-radar';
const SEND_LIMIT_MS = 10_000;
const SYSTEMS = [
  [/Android/, 'Android'],
  [/iPhone|iPad/, 'iOS'],
  [/Windows/, 'Windows'],
  [/Mac/, 'macOS'],
  [/Linux/, 'Linux'],
] as const;

/** The network radar of a page that has no host. It measures while the page is open. */
export function createWebRadar(targets = BROWSER_RADAR_TARGETS, reportUrl = REPORT_URL) {
  return createRadar({
    platform: 'web',
    targets,
    describeDevice: (account) => ({
      who: account ? `${account} (браузер)` : 'браузер',
      operator: /Android|iPhone|iPad/.test(navigator.userAgent)
        ? 'мобильный браузер'
        : 'ПК браузер',
      model: browserRadarModel(navigator.userAgent),
      // A page can't know.
      isVpn: false,
      platformLabel: 'RuredazIdar веб',
      netExtra: 'web=true',
    }),
    reach: webHttpsProbe,
    send: reportUrl ? (report, signal) => postWebRadarReport(reportUrl, report, signal) : null,
    sendLimitMs: SEND_LIMIT_MS,
    load: async () => readStoredJson(storedText, STATE_KEY),
    async save(state) {
      storedText.write(STATE_KEY, JSON.stringify(state));
    },
    now: Date.now,
    after(delayMs, callback) {
      const timer = setTimeout(callback, delayMs);
      return () => clearTimeout(timer);
    },
    onRun: (run) => appLog.info('net', 'радар', run),
    onFailure: (what, error) => appLog.warn('net', `radar ${what} failed`, error),
  });
}

export const webRadar = createWebRadar();

/** The page learns only that somebody has answered, and that is all it wants to know. */
async function webHttpsProbe(address: string, signal: AbortSignal) {
  const url = `${address}${address.includes('?') ? '&' : '?'}_r=${Date.now()}`;
  await fetch(url, { mode: 'no-cors', cache: 'no-store', credentials: 'omit', signal });
  return { ok: true, detail: 'HTTPS ok' };
}

async function postWebRadarReport(
  url: string,
  report: RadarReport,
  signal: AbortSignal,
): Promise<boolean> {
  try {
    const headers = { 'Content-Type': 'application/json' };
    const body = JSON.stringify(report);
    const { ok, status } = await fetch(url, { method: 'POST', headers, body, signal });
    if (!ok) appLog.warn('net', 'радар: отчёт не принят', { status });
    return ok;
  } catch (error) {
    appLog.warn('net', 'радар: отчёт не ушёл', error);
    return false;
  }
}

/** Such as "браузер Chrome/148 Windows". */
function browserRadarModel(userAgent: string): string {
  const [browser = '?'] = /(?:Chrome|Firefox|Safari|Edg|YaBrowser)\/\d+/.exec(userAgent) ?? [];
  const [, system = '?'] = SYSTEMS.find(([pattern]) => pattern.test(userAgent)) ?? [];
  return `браузер ${browser} ${system}`;
}
