import { expect, it, vi } from 'vitest';
import { installSubstitutes } from '../bridge/bridge';
import type { RadarProbeResult } from '../common/bridge';
import { getRadarStatus, runRadarProbe, syncRadarAccount } from './radar';

it('leaves the measuring to the host, and shows its results', async () => {
  const facts = { who: 'ПК', timestamp: '', operator: 'ПК Windows', rawReport: '' };
  const verdict = { verdictCode: 'BS_ON', verdictLabel: 'БС ВКЛ', isVpn: false };
  const result = { ...facts, ...verdict, isCellular: false, isWifi: false };
  const hit = { ok: true, ms: 12, detail: 'HTTP 200' };
  const radarProbe = vi.fn(async (): Promise<RadarProbeResult> => {
    return { ...result, targets: [{ label: 'A ya        ', hit }] };
  });
  const radarSetAccount = vi.fn(() => Promise.reject(new Error('no answer')));
  const radarGetStatus = vi.fn(async () => ({ lastVerdict: 'BS_ON' }));
  const members = { radarProbe, radarSetAccount, radarGetStatus, radarSetEnabled: vi.fn() };
  vi.stubGlobal('ruredazidar', { platform: 'win32', ...members });
  installSubstitutes({});

  const shown = { ...result, targets: [{ label: 'A ya        ', ...hit }] };
  expect(await runRadarProbe()).toEqual(shown);
  expect(await getRadarStatus()).toMatchObject({ lastVerdict: 'BS_ON' });
  await syncRadarAccount('');
  expect(radarSetAccount).not.toHaveBeenCalled();
  await syncRadarAccount('mama@household.test');
  radarGetStatus.mockRejectedValue(new Error('no answer'));
  radarProbe.mockRejectedValue(new Error('no answer'));
  expect(await getRadarStatus()).toBeNull();
  await expect(runRadarProbe()).rejects.toThrow('no answer');
});
