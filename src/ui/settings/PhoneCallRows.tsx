/*
 * Explains why a call may not ring on this phone and offers the settings that can change it. The
 * check runs on demand through `useReport`, which calls `describeCalls`; that builds a text report
 * from the plugin's diagnostics, or a shorter one when there are none. The system call switch is
 * separate: its status is loaded on mounting and replaced by the answer to each successful change.
 */
import { useEffect, useState } from 'react';
import { areNoticesAllowed } from '../../alerts/local-notifications';
import { isNativeAndroid, phonePlugin } from '../../bridge/mobile';
import type { CallDiagnostics, TelecomStatus } from '../../bridge/phone-plugins';
import {
  getCallDiagnostics,
  needsAutostart,
  openCallPermissionSettings,
  setTelecomEnabled,
  telecomStatus,
} from '../../calls/android/readiness';
import { Button } from '../../kit/Button';
import { SettingsRow } from '../../kit/SettingsRow';
import { showToast } from '../../kit/toast';
import { Report, useReport } from './diagnostics';

/**
 * Partial, so a lookup may give undefined and the report must have a fallback. A bucket of 50, for
 * example, is reported as unknown.
 */
const STANDBY_BUCKETS: Partial<Record<number, string>> = {
  5: 'без ограничений (исключение)',
  10: 'активная – ограничений нет',
  20: 'рабочая – лёгкие ограничения',
  30: 'нечастая – пуши уже придерживаются',
  40: 'РЕДКАЯ – пуши сильно урезаны, звонок может не прийти',
  45: 'ОГРАНИЧЕННАЯ – пуши почти не доставляются',
};

/** Whether calls ring on a phone that nobody looks at. */
export function PhoneCallRows() {
  const { report, isRunning, run } = useReport(describeCalls);
  const [telecom, setTelecom] = useState<TelecomStatus>();
  // `void` keeps the promise from being returned, since React takes an effect's return value for
  // its cleanup.
  useEffect(() => void telecomStatus().then(setTelecom), []);

  function switchTelecom() {
    // Asks for the opposite of the last known state, and the button changes only when the phone
    // answers with a new status. If the call fails, a toast appears and the old state stays on
    // screen. The button exists only once a status has been loaded, so `telecom` is set here.
    setTelecomEnabled(!telecom?.enabled).then(setTelecom, () => showToast('Не вышло переключить'));
  }

  return (
    <>
      <SettingsRow
        title="Почему не приходит звонок"
        description="Проверка запретов, из-за которых звонок приходит обычным уведомлением или не приходит вовсе"
      >
        <Button disabled={isRunning} onClick={run}>
          Проверить
        </Button>
      </SettingsRow>
      <Report text={report} />
      {telecom?.supported && (
        <SettingsRow
          isLong
          title="Звонок как системный"
          description="Телефон будет вести звонок как настоящий: глушить музыку, звонить сквозь глубокий сон, показывать на замке и в гарнитуре"
        >
          <Button
            kind={telecom.enabled ? 'primary' : 'plain'}
            aria-pressed={telecom.enabled}
            onClick={switchTelecom}
          >
            {telecom.enabled ? 'Включено' : 'Включить'}
          </Button>
        </SettingsRow>
      )}
      {phonePlugin('KeepAlive') && (
        <SettingsRow
          title="Разрешить окно звонка"
          description="Системный экран, где выдаётся право показывать звонок поверх замка"
        >
          <Button onClick={openCallPermissionSettings}>Открыть</Button>
        </SettingsRow>
      )}
    </>
  );
}

async function describeCalls(): Promise<string> {
  const found = await getCallDiagnostics();
  // No diagnostics can mean two things: not native Android, where there is nothing to check, or a
  // phone whose service is absent or silent, where the notification permission can still be told.
  if (!found) return isNativeAndroid() ? describeSilentPhone() : 'только на телефоне';
  const { notificationsEnabled, fullScreenIntent, callChannel, manufacturer, standbyBucket } =
    found;
  // Each finding takes a line of its own. The advice on autostart is spread in as a blank line and
  // a paragraph, or as nothing, so other manufacturers get no stray empty lines.
  return [
    `уведомления: ${describeNotices(notificationsEnabled)}`,
    `окно звонка поверх замка: ${
      fullScreenIntent ? 'разрешено' : 'ЗАПРЕЩЕНО – придёт обычное уведомление вместо звонка'
    }`,
    `канал звонков: ${callChannel ?? '?'}`,
    `производитель: ${manufacturer}`,
    `последний пуш дошёл: ${describeLastPush(found)}`,
    `корзина простоя: ${STANDBY_BUCKETS[standbyBucket ?? 0] ?? 'неизвестна'}`,
    ...(needsAutostart(manufacturer)
      ? [
          '',
          'У этого производителя сверх системных прав нужны свои: «Автозапуск» и «Всплывающие окна в фоне» в настройках приложения. Без них Android не даст поднять окно звонка из фона.',
        ]
      : []),
  ].join('\n');
}

/** What even a shell without the app's own service, or with one that doesn't answer, can say. */
async function describeSilentPhone(): Promise<string> {
  // This permission is asked for apart from the service, so it can be reported without
  // `KeepAlive`. The second line then tells a service that didn't answer, where another try may
  // help, from one that isn't there.
  const areAllowed = await areNoticesAllowed();
  return [
    `уведомления: ${describeNotices(areAllowed)}`,
    phonePlugin('KeepAlive')
      ? 'остальное: телефон не ответил, проверьте ещё раз'
      : 'в фоне: эта сборка не держит связь сама. Закрытое приложение звонка не услышит, свёрнутое – только пока Android его не остановит',
  ].join('\n');
}

function describeNotices(areAllowed: boolean): string {
  return areAllowed ? 'разрешены' : 'ЗАПРЕЩЕНЫ – звонка не будет';
}

function describeLastPush({ lastPushAt, lastPushAgoMin, lastPushKind }: CallDiagnostics): string {
  // A missing or zero time counts as no push ever.
  if (!lastPushAt) return 'НИ РАЗУ – до телефона не доходило ничего';
  const time = new Date(lastPushAt).toLocaleString('ru');
  // `??` keeps a zero, so a push that has just come reads as 0 minutes ago, while `||` turns an
  // empty kind into a question mark as well.
  return `${time} (${lastPushAgoMin ?? '?'} мин назад, тип ${lastPushKind || '?'})`;
}
