/*
 * Shows the blocking radar: a switch for background probes, the last verdict, and a button that
 * probes at once. The switch lives in the settings store, while the status and the findings are
 * local. A manual probe goes through `runRadarProbe`, its findings are turned into check results,
 * and the status is then read again so that the last verdict and the queue are up to date. The
 * button doesn't depend on the switch.
 */
import { useEffect, useState } from 'react';
import type { RadarProbe, RadarStatus } from '../../common/bridge';
import { Button } from '../../kit/Button';
import { SettingsRow, ToggleRow } from '../../kit/SettingsRow';
import { showToast } from '../../kit/toast';
import { REPORT_URL } from '../../platform/build';
import { errorText } from '../../platform/failure';
import { getRadarStatus, isRadarInPage, runRadarProbe } from '../../platform/radar';
import { useSettings } from '../../platform/settings';
import { CheckResults } from '../../services/self-check/CheckResults';
import type { SelfCheckItem } from '../../services/self-check/report';

/**
 * The keys are the verdict codes of the status. A code without an entry is shown as if nothing had
 * been measured yet.
 */
const VERDICTS: Partial<Record<string, string>> = {
  BS_ON: '🔴 Белый список активен (РКН режет заграницу).',
  BS_OFF: '🟢 Заграница открыта.',
  VPN_ACTIVE: '🟡 VPN включен (выключите VPN для чистого замера).',
  NO_NET: '⚪ Нет сети / сигнала.',
  STRANGE: '🟣 Странно: белый мёртв, заграница жива.',
};

export function RadarRows() {
  const isOn = useSettings((settings) => settings.radarEnabled);
  const [status, setStatus] = useState<RadarStatus | null>(null);
  const [found, setFound] = useState<RadarProbe>();
  const [isRunning, setRunning] = useState(false);
  useEffect(() => void getRadarStatus().then(setStatus), []);

  async function measure() {
    // The old findings go first, so a failed probe doesn't leave them on screen as if they were
    // new.
    setFound(undefined);
    setRunning(true);
    try {
      setFound(await runRadarProbe());
    } catch (error) {
      showToast(`Ошибка замера: ${errorText(error)}`);
    }
    // Runs after a failed probe too. The button stays disabled until this reading is done.
    setStatus(await getRadarStatus());
    setRunning(false);
  }

  return (
    <>
      <ToggleRow
        title="Радар блокировок (Белый список)"
        description={isOn ? describeWatch() : describeRest()}
        checked={isOn}
        onChange={(on) => useSettings.getState().patch({ radarEnabled: on })}
      />
      <SettingsRow title="Последний замер" description={describeLast(status)}>
        <Button kind="primary" disabled={isRunning} onClick={measure}>
          {isRunning ? 'Замеряю…' : 'Замерить'}
        </Button>
      </SettingsRow>
      {found && (
        <div className="settings-cell settings-report">
          <CheckResults label="Замер" results={listFindings(found)} />
        </div>
      )}
    </>
  );
}

function describeWatch(): string {
  const watch = isRadarInPage()
    ? 'Тихий замер раз в полчаса, пока вкладка открыта: белый список РКН и доступность заграницы.'
    : 'Тихий замер раз в полчаса в фоне: белый список РКН и доступность зарубежных узлов.';
  // What the user is told about reports depends on whether the build has an address for them;
  // `describeRest` makes the same distinction.
  const reports = REPORT_URL
    ? 'Отчёт уходит разработчикам при смене статуса, раз в 12 часов и по кнопке «Замерить».'
    : 'Результаты остаются на этом устройстве.';
  return `${watch} ${reports}`;
}

function describeRest(): string {
  const rest = 'Выключен. Фоновых замеров нет, кнопка «Замерить» работает';
  return REPORT_URL ? `${rest} и отправляет отчёт разработчикам.` : `${rest}.`;
}

function describeLast(status: RadarStatus | null): string {
  // Before the status has loaded, the lookup uses an empty key, finds nothing and gives the same
  // text as a radar that has never run.
  const verdict = VERDICTS[status?.lastVerdict ?? ''];
  if (!status || !verdict) return 'Замеров ещё не было';
  const waiting = status.queued > 0 ? ` · ⏳ ${status.queued} отч. ждут сети, дошлём сами` : '';
  // For `BS_OFF` with no operator and two queued reports, the open verdict is followed by the
  // general word for a network and a note that 2 reports are waiting.
  return `${verdict} ${status.lastOperator || 'сеть'}${waiting}`;
}

function listFindings(found: RadarProbe): SelfCheckItem[] {
  const { verdictCode, verdictLabel, operator, targets } = found;
  // Only the two clear verdicts are good or bad. The rest, such as `VPN_ACTIVE` or `NO_NET`, say
  // that the measurement proves little and become warnings.
  const level = verdictCode === 'BS_OFF' ? 'ok' : verdictCode === 'BS_ON' ? 'bad' : 'warn';
  // The verdict leads and the targets follow in their given order. A target that succeeded in 120
  // ms reads "OK 120ms" and then its detail in brackets. The time is left out only when undefined,
  // so 0 is still shown.
  return [
    { name: 'Вердикт:', level, detail: `${verdictLabel} (${operator})` },
    ...targets.map(
      ({ label, ok, ms, detail }): SelfCheckItem => ({
        name: label.trim(),
        level: ok ? 'ok' : 'bad',
        detail: `${ok ? 'OK' : 'FAIL'}${ms === undefined ? '' : ` ${ms}ms`} (${detail})`,
      }),
    ),
  ];
}
