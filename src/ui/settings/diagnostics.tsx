import { type ReactNode, useState } from 'react';
import { CallReportPanel } from '../../calls/ui/CallReportPanel';
import { Button } from '../../kit/Button';
import { copyText } from '../../kit/clipboard';
import { ProblemReportButton } from '../../kit/ProblemReportButton';
import { SettingsRow } from '../../kit/SettingsRow';
import { runIceDiagnostics } from '../../media/peer/ice-check';
import { composeIceServers } from '../../media/peer/ice-servers';
import { omemoManager } from '../../omemo/manager';
import { getLastCrash, readLastCrashText } from '../../platform/crash-record';
import { errorText } from '../../platform/failure';
import { useSettings } from '../../platform/settings';
import { CheckResults } from '../../services/self-check/CheckResults';
import { type SelfCheckItem, selfCheckText, troublesFirst } from '../../services/self-check/report';
import { runSelfCheck } from '../../services/self-check/self-check';
import { useAppStatus } from '../../session/status/store';
import './diagnostics.css';

/** Everything that has to work, with what to press where it doesn't. */
export function ConnectionCheckRow() {
  const [results, setResults] = useState<readonly SelfCheckItem[]>();
  const [isRunning, setRunning] = useState(false);

  async function check() {
    setResults(undefined);
    setRunning(true);
    setResults(await runSelfCheck());
    setRunning(false);
  }

  return (
    <>
      <SettingsRow
        title="Проверка связи"
        description="Сервер, шифрование, TURN, уведомления, микрофон – что именно не так"
      >
        <Button kind="primary" disabled={isRunning} onClick={check}>
          {isRunning ? 'Проверяю…' : 'Проверить'}
        </Button>
      </SettingsRow>
      {results && (
        <div className="settings-cell settings-report">
          <CheckResults results={troublesFirst(results)} />
          <ProblemReportButton
            kind="settings"
            title="Проверка связи"
            withAppLog
            getText={() => selfCheckText(results)}
          />
        </div>
      )}
    </>
  );
}

export function CallReportRow() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <SettingsRow
        title="Отчёт о последнем звонке"
        description="Хронология соединения. Если звонок не идёт – скопируйте и пришлите"
      >
        <Button aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen ? 'Скрыть' : 'Показать'}
        </Button>
      </SettingsRow>
      {isOpen && (
        <div className="settings-cell settings-report">
          <CallReportPanel />
        </div>
      )}
    </>
  );
}

export function CallCheckRow() {
  const { report, isRunning, run } = useReport(describeCallRoads);
  return (
    <>
      <SettingsRow
        title="Проверка связи для звонка"
        description="STUN и TURN. Без TURN через мобильный интернет звонок часто не соединяется"
      >
        <Button disabled={isRunning} onClick={run}>
          Проверить
        </Button>
      </SettingsRow>
      <Report text={report} copied={isRunning ? undefined : 'Отчёт связи скопирован'} />
    </>
  );
}

export function OmemoCheckRow() {
  const { report, isRunning, run } = useReport(describeOwnDevices);
  return (
    <>
      <SettingsRow
        title="Проверка OMEMO"
        description="Это устройство и остальные ваши на сервере. Управление доверием – в Шифровании"
      >
        <Button disabled={isRunning} onClick={run}>
          Проверить
        </Button>
        <Button onClick={() => useSettings.getState().setSection('encryption')}>Шифрование</Button>
      </SettingsRow>
      <Report text={report} copied={isRunning ? undefined : 'Отчёт OMEMO скопирован'} />
    </>
  );
}

export function CrashRow() {
  const [crash, setCrash] = useState<string>();
  return (
    <>
      <SettingsRow
        title="Причина последнего вылета"
        description="Пусто – после этой версии вылетов не было"
      >
        <Button onClick={async () => setCrash((await getLastCrash()) || readLastCrashText())}>
          Показать
        </Button>
      </SettingsRow>
      <Report
        text={crash === '' ? 'Вылетов не записано' : crash}
        copied={crash ? 'Отчёт о вылете скопирован' : undefined}
      >
        {crash && (
          <ProblemReportButton
            kind="crash"
            title="Причина последнего вылета"
            withAppLog
            getText={() => crash}
          />
        )}
      </Report>
    </>
  );
}

interface ReportProps {
  text: string | undefined;
  /** What is said once the text is on the clipboard; without it there is nothing to copy yet. */
  copied?: string;
  children?: ReactNode;
}

/** What a check has found, below its row. */
export function Report({ text, copied, children }: ReportProps) {
  if (!text) return null;
  return (
    <div className="settings-cell settings-report">
      <pre>{text}</pre>
      {copied && (
        <div className="settings-actions">
          <Button icon="copy" onClick={() => void copyText(text, copied)}>
            Копировать отчёт
          </Button>
          {children}
        </div>
      )}
    </div>
  );
}

export function useReport(describe: () => Promise<string>) {
  const [report, setReport] = useState<string>();
  const [isRunning, setRunning] = useState(false);

  async function run() {
    setRunning(true);
    setReport('Проверяем…');
    setReport(await describe().catch((error) => `Не получилось проверить: ${errorText(error)}`));
    setRunning(false);
  }

  return { report, isRunning, run };
}

async function describeCallRoads(): Promise<string> {
  const found = await runIceDiagnostics(await composeIceServers());
  const { verdict, servers, host, srflx, relay, gatheringMs } = found;
  return [
    verdict,
    '',
    `Серверы: ${servers.join(', ') || 'нет'}`,
    `Адреса: своя сеть ${host}, внешний ${srflx}, через TURN ${relay} (${gatheringMs} мс)`,
  ].join('\n');
}

async function describeOwnDevices(): Promise<string> {
  if (!omemoManager.canEncrypt()) {
    const why = useAppStatus.getState().keysProblem ?? 'Обычно это дело нескольких секунд.';
    return `OMEMO не готова. ${why} Подробности – в разделе Шифрование.`;
  }
  const others = await omemoManager.listOwnDevices();
  const ids = others.map(({ deviceId }) => deviceId).join(', ') || 'нет';
  return [
    `это устройство: ${omemoManager.getDeviceId() ?? '?'}`,
    `других своих на сервере: ${others.length} (${ids})`,
    'шифровать можно: да',
  ].join('\n');
}
