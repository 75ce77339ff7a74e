import type { RadarProbeResult } from '../bridge';
import { APPLICATION_VERSION } from '../version';

type Targets = RadarProbeResult['targets'];

/** What a report says of the device that has measured. */
export interface RadarDevice {
  who: string;
  operator: string;
  model: string;
  isVpn: boolean;
  platformLabel: string;
  /** More about the network, for the report's text. */
  netExtra?: string;
}

const VERDICTS = {
  VPN_ACTIVE: 'VPN ВКЛЮЧЕН (выключи VPN для чистого замера)',
  BS_ON: 'БС ВКЛ (белый список включен, заграница мертва)',
  BS_OFF: 'БС ВЫКЛ (заграница открыта)',
  NO_NET: 'нет сети (нет радиосигнала/пакета)',
  STRANGE: 'странно (белый мёртв, заграница жива)',
};

/** What the answers of all targets mean together. */
export function describeMeasurement(
  device: RadarDevice,
  targets: Targets,
  nowMs: number,
): RadarProbeResult {
  const { who, operator, isVpn } = device;
  const verdictCode = radarVerdict(targets, isVpn);
  const verdictLabel = VERDICTS[verdictCode];
  const timestamp = moscowTimestamp(new Date(nowMs));
  // Neither a desktop nor a browser knows what carries its network.
  const network = { isCellular: false, isWifi: false, isVpn };
  const rawReport = radarReportText(device, targets, verdictLabel, timestamp);
  return { who, timestamp, operator, ...network, verdictCode, verdictLabel, targets, rawReport };
}

function radarVerdict(targets: Targets, isVpn: boolean): keyof typeof VERDICTS {
  const reaches = (group: string) =>
    targets.some(({ label, hit }) => hit.ok && label.startsWith(`${group} `));
  if (isVpn) return 'VPN_ACTIVE';
  if (reaches('A')) return reaches('C') ? 'BS_OFF' : 'BS_ON';
  return reaches('C') ? 'STRANGE' : 'NO_NET';
}

/** "2026-03-01 23:59:00"; Sweden writes its dates that way. */
function moscowTimestamp(date: Date): string {
  return date.toLocaleString('sv-SE', { timeZone: 'Europe/Moscow' });
}

function radarReportText(
  { who, operator, model, isVpn, platformLabel, netExtra }: RadarDevice,
  targets: Targets,
  verdictLabel: string,
  timestamp: string,
): string {
  return [
    `📡 Orvanta Радар ${APPLICATION_VERSION} (${platformLabel})`,
    `кто: ${who}`,
    `когда: ${timestamp} MSK`,
    `модель: ${model}`,
    `оператор: ${operator}`,
    `сеть: wifi=false cell=false vpn=${isVpn}${netExtra ? ` ${netExtra}` : ''}`,
    '',
    ...targets.map(({ label, hit: { ok, ms, detail } }) => {
      const time = ms === undefined ? '' : ` ${ms}ms`;
      return `${label} ${ok ? 'OK  ' : 'FAIL'}${time} ${detail}`;
    }),
    '',
    `вердикт: ${verdictLabel}`,
  ].join('\n');
}
