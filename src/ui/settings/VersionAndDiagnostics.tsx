import {
  CallCheckRow,
  CallReportRow,
  ConnectionCheckRow,
  CrashRow,
  OmemoCheckRow,
} from './diagnostics';
import { RadarRows } from './RadarRows';
import { VersionRow } from './VersionRow';

/** What is installed, and what to run when something doesn't work. */
export function VersionAndDiagnostics() {
  return (
    <>
      <h3 className="settings-heading">Версия</h3>
      <VersionRow />
      <h3 className="settings-heading">Диагностика</h3>
      <ConnectionCheckRow />
      <CallCheckRow />
      <CallReportRow />
      <OmemoCheckRow />
      <CrashRow />
      <RadarRows />
    </>
  );
}
