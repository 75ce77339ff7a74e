import { phonePlugin } from '../../bridge/mobile';
import type { CallDiagnostics, TelecomStatus } from '../../bridge/phone-plugins';
import { isRecord } from '../../common/record';
import { showToast } from '../../kit/toast';
import { appLog } from '../../platform/log';

/** They let no app start in the background that its user hasn't chosen for that. */
const STRICT_MAKERS = /xiaomi|redmi|poco|huawei|honor|oppo|vivo|realme/i;
const NO_TELECOM: TelecomStatus = { supported: false, enabled: false };

/** What decides whether a call reaches a phone that lies on the table; null where nobody can say. */
export async function getCallDiagnostics(): Promise<CallDiagnostics | null> {
  const service = phonePlugin('KeepAlive');
  if (!service) return null;
  try {
    const found = await service.callDiagnostics();
    return isDiagnosis(found) ? found : null;
  } catch (error) {
    appLog.warn('app', 'диагностика звонка не вышла', error);
    return null;
  }
}

/** What the user has been told of in this run. */
let warning = '';

/** Online step: whoever can't be called should know it before somebody tries, and hear it once. */
export async function warnOfSilentCalls(): Promise<void> {
  const found = await getCallDiagnostics();
  if (!found) return;
  const { notificationsEnabled, fullScreenIntent, manufacturer } = found;
  const problems = [
    !notificationsEnabled && 'уведомления запрещены',
    !fullScreenIntent && 'окно звонка поверх замка запрещено',
  ].filter(Boolean);
  const reason = problems.join(', ');
  if (reason === warning) return;
  warning = reason;
  if (!reason) return;
  const more = needsAutostart(manufacturer) ? 'На вашем телефоне нужен ещё «Автозапуск». ' : '';
  showToast(`Звонки работать не будут: ${reason}. ${more}Параметры – Телефон – Звонки.`, {
    topic: 'silent-calls',
  });
}

export function needsAutostart(manufacturer: string): boolean {
  return STRICT_MAKERS.test(manufacturer);
}

/** Where the user allows calls to cover the lock screen. */
export async function openCallPermissionSettings(): Promise<void> {
  try {
    await phonePlugin('KeepAlive')?.openFullScreenIntentSettings();
  } catch (error) {
    appLog.warn('app', 'не открыли настройки звонка', error);
  }
}

/** Whether the phone can treat a call here like one of its own, and does. */
export async function telecomStatus(): Promise<TelecomStatus> {
  const service = phonePlugin('KeepAlive');
  if (!service) return NO_TELECOM;
  try {
    return readTelecom(await service.telecomStatus());
  } catch (error) {
    appLog.warn('call', 'telecomStatus недоступен', error);
    return NO_TELECOM;
  }
}

/** Throws when the phone refuses. */
export async function setTelecomEnabled(enabled: boolean): Promise<TelecomStatus> {
  const service = phonePlugin('KeepAlive');
  if (!service) return NO_TELECOM;
  const status = readTelecom(await service.setTelecomEnabled({ enabled }));
  appLog.info('call', 'системный режим звонков', { enabled });
  return status;
}

/** What only looks like an answer must not frighten anybody. */
function isDiagnosis(found: unknown): found is CallDiagnostics {
  return (
    isRecord(found) &&
    typeof found.notificationsEnabled === 'boolean' &&
    typeof found.fullScreenIntent === 'boolean' &&
    typeof found.manufacturer === 'string'
  );
}

function readTelecom(status: unknown): TelecomStatus {
  if (!isRecord(status)) return NO_TELECOM;
  return { supported: status.supported === true, enabled: status.enabled === true };
}
