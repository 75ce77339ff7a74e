import { SettingsRow } from '../../kit/SettingsRow';
import { buildVersion } from '../../platform/build';
import { detectPlatform } from '../../platform/detect';
import { CallCheckRow, ConnectionCheckRow, CrashRow, OmemoCheckRow } from './diagnostics';

/** What is installed, and what to run when something doesn't work. */
export function VersionAndDiagnostics() {
  return (
    <>
      <h3 className="settings-heading">Версия</h3>
      <SettingsRow
        title="Установлено"
        description={`${detectPlatform() === 'desktop' ? 'Windows' : 'Веб'} ${buildVersion()}`}
      />
      <h3 className="settings-heading">Диагностика</h3>
      <ConnectionCheckRow />
      <CallCheckRow />
      <OmemoCheckRow />
      <CrashRow />
    </>
  );
}
