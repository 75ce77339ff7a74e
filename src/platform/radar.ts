import { getBridge } from '../bridge/bridge';
import { phonePlugin } from '../bridge/mobile';
import type { RadarService } from '../bridge/phone-plugins';
import type { RadarProbe, RadarProbeResult, RadarStatus } from '../common/bridge';
import { appLog } from './log';

/** What the radar has found last; null when it can't be asked. */
export async function getRadarStatus(): Promise<RadarStatus | null> {
  try {
    return await findRadar().getStatus();
  } catch (error) {
    appLog.warn('net', 'radar getStatus failed', error);
    return null;
  }
}

/** Measures now, also while the radar is switched off. */
export async function runRadarProbe(): Promise<RadarProbe> {
  try {
    return await findRadar().probe();
  } catch (error) {
    appLog.error('net', 'runRadarProbe failed', error);
    throw error;
  }
}

export async function setRadarEnabled(enabled: boolean): Promise<void> {
  try {
    await findRadar().setEnabled({ enabled });
  } catch (error) {
    appLog.warn('net', 'radar setEnabled failed', error);
  }
}

/** Whose device the reports name. */
export async function syncRadarAccount(account: string): Promise<void> {
  if (!account) return;
  try {
    await findRadar().setAccount({ account });
  } catch (error) {
    appLog.warn('net', 'radar setAccount failed', error);
  }
}

/** To be called once, at the start. A host has started its own radar long before the page. */
export async function startRadar(enabled: boolean): Promise<void> {
  if (!findHostRadar()) await setRadarEnabled(enabled);
}

/** Whether the measuring ends with this page. */
export function isRadarInPage(): boolean {
  return findRadar() === pageRadar;
}

/** Only one measures. Shell and host come first, because they go on when the page sleeps. */
function findRadar(): RadarService {
  return phonePlugin('Radar') ?? findHostRadar() ?? pageRadar;
}

function findHostRadar(): RadarService | null {
  const { radarGetStatus, radarProbe, radarSetEnabled, radarSetAccount } = getBridge();
  if (!radarGetStatus || !radarProbe || !radarSetEnabled || !radarSetAccount) return null;
  return {
    getStatus: radarGetStatus,
    probe: async () => normalizeRadarProbe(await radarProbe()),
    setEnabled: ({ enabled }) => radarSetEnabled(enabled),
    setAccount: ({ account }) => radarSetAccount(account),
  };
}

const pageRadar: RadarService = {
  getStatus: async () => (await loadWebRadar()).status(),
  probe: async () => normalizeRadarProbe(await (await loadWebRadar()).probe()),
  setEnabled: async ({ enabled }) => (await loadWebRadar()).setEnabled(enabled),
  setAccount: async ({ account }) => (await loadWebRadar()).setAccount(account),
};

async function loadWebRadar() {
  return (await import('./web-radar')).webRadar;
}

function normalizeRadarProbe({ targets, ...result }: RadarProbeResult): RadarProbe {
  return { ...result, targets: targets.map(({ label, hit }) => ({ label, ...hit })) };
}
