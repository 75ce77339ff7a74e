/*
 * Shows how full the log buffer is and lets the user open the log folder, copy, clear or test the
 * log, or send it as a problem report. The buffer lives in `appLog`, outside React, so the section
 * keeps a line count of its own and refreshes it on a timer and after its own actions.
 */
import { useEffect, useState } from 'react';
import { getBridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { copyText } from '../../kit/clipboard';
import { ProblemReportButton } from '../../kit/ProblemReportButton';
import { SettingsRow } from '../../kit/SettingsRow';
import { appLog } from '../../platform/log';
import { FolderButton } from './FolderButton';

const COUNT_EVERY_MS = 1_000;

export function LogsSection() {
  const [lines, setLines] = useState(countLines);
  const [path, setPath] = useState('');
  // Nothing here subscribes to the buffer, so the timer is what picks up entries written
  // elsewhere. The path is asked for once; if the bridge can't give it, `path` stays empty and the
  // file line isn't drawn. The cleanup stops the timer when the section closes.
  useEffect(() => {
    const timer = setInterval(() => setLines(countLines()), COUNT_EVERY_MS);
    getBridge()
      .logPath?.()
      .then(setPath, () => {});
    return () => clearInterval(timer);
  }, []);

  function clear() {
    appLog.clear();
    setLines(0);
  }

  function writeTest() {
    // The count is taken before the entry is added: with 40 lines in the buffer the entry says 40.
    const data = { time: new Date().toISOString(), lines: countLines() };
    appLog.info('settings', 'manual test log entry', data);
    setLines(countLines());
  }

  return (
    <>
      <h3 className="settings-heading">Подробные логи (для отладки)</h3>
      <p className="settings-note">
        Режим: <b>{appLog.getMinLevel()}</b> (максимум). В буфере: {lines} строк.
        {path && (
          <>
            <br />
            Файл: <code>{path}</code>
          </>
        )}
      </p>
      {getBridge().logOpenFolder && (
        <SettingsRow title="Открыть папку logs">
          <FolderButton open={appLog.openLogFolder} />
        </SettingsRow>
      )}
      <SettingsRow title="Копировать логи" description="В буфер обмена (весь буфер)">
        <Button onClick={() => void copyText(appLog.getText(), 'Логи скопированы')}>
          Копировать
        </Button>
      </SettingsRow>
      <SettingsRow title="Очистить буфер" description="Файл на диске не удаляется">
        <Button kind="danger" onClick={clear}>
          Очистить
        </Button>
      </SettingsRow>
      <SettingsRow title="Тестовая запись" description="Проверить что лог пишется">
        <Button onClick={writeTest}>Записать test</Button>
      </SettingsRow>
      <div className="settings-actions">
        <ProblemReportButton
          kind="app"
          title="Общий журнал приложения"
          getText={() => appLog.getText()}
        />
      </div>
    </>
  );
}

function countLines(): number {
  return appLog.getBuffer().length;
}
