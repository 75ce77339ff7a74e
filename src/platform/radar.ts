import { getBridge } from '../bridge/bridge';
import { getMobileRuntime, type NativeRadar } from '../bridge/mobile';
import type { RadarProbe, RadarProbeResult, RadarStatus } from '../common/bridge';
import { appLog } from './log';

/** What the radar has found last; null when it can't be asked. */
export async function getRadarStatus(): Promise<RadarStatus | null> {
  try {
    return (await findRadar()?.getStatus()) ?? null;
  } catch (error) {
    appLog.warn('net', 'radar getStatus failed', error);
    return null;
  }
}

/** Measures now, also while the radar is switched off. */
export async function runRadarProbe(): Promise<RadarProbe> {
  try {
    const radar = findRadar();
    if (!radar) throw new Error('no radar');
    return await radar.probe();
  } catch (error) {
    appLog.error('net', 'runRadarProbe failed', error);
    throw error;
  }
}

export async function setRadarEnabled(enabled: boolean): Promise<void> {
  try {
    await findRadar()?.setEnabled({ enabled });
  } catch (error) {
    appLog.warn('net', 'radar setEnabled failed', error);
  }
}

/** Whose device the reports name. */
export async function syncRadarAccount(account: string): Promise<void> {
  if (!account) return;
  try {
    await findRadar()?.setAccount({ account });
  } catch (error) {
    appLog.warn('net', 'radar setAccount failed', error);
  }
}

/** The radar of the shell or the host: it goes on measuring whatever becomes of the page. */
function findRadar(): NativeRadar | null {
  const native = getMobileRuntime()?.Radar;
  if (native) return native;
  const { radarGetStatus, radarProbe, radarSetEnabled, radarSetAccount } = getBridge();
  if (!radarGetStatus || !radarProbe || !radarSetEnabled || !radarSetAccount) return null;
  return {
    getStatus: radarGetStatus,
    probe: async () => normalizeRadarProbe(await radarProbe()),
    setEnabled: ({ enabled }) => radarSetEnabled(enabled),
    setAccount: ({ account }) => radarSetAccount(account),
  };
}

function normalizeRadarProbe({ targets, ...result }: RadarProbeResult): RadarProbe {
  return { ...result, targets: targets.map(({ label, hit }) => ({ label, ...hit })) };
}
