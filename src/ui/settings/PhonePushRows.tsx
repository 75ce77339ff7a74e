/*
 * Checks whether pushes can wake the phone, and copies the push address for a trial. On native
 * Android the check isn't passive: it registers the token with the gateway and enables push on the
 * server, then reports what each side said. The steps share the state behind `getPushState`, so
 * they run one after another and that state is read at set points between them. Elsewhere the web
 * push diagnostics are shown instead.
 */
import { isNativeAndroid } from '../../bridge/mobile';
import { Button } from '../../kit/Button';
import { copyText } from '../../kit/clipboard';
import { ProblemReportButton } from '../../kit/ProblemReportButton';
import { SettingsRow } from '../../kit/SettingsRow';
import { showToast } from '../../kit/toast';
import {
  checkServerPushSupport,
  enableServerPush,
  getPushState,
  registerTokenWithGateway,
} from '../../session/push/registration';
import { webPushDiagnostics } from '../../session/push/start';
import { Report, useReport } from './diagnostics';

/** The gateway answers about this fast. */
const CONFIRMATION_MS = 1200;
const SHOWN_OF_ADDRESS = 12;

/** Whether the phone is woken for messages and calls. */
export function PhonePushRows() {
  const { report, isRunning, run } = useReport(describePush);
  // An earlier report may still be there while a new check runs, so both conditions are needed
  // before the copying text is passed on.
  const isDone = report !== undefined && !isRunning;
  return (
    <>
      <SettingsRow
        title="Пуш-уведомления"
        description="Чтобы сообщения будили приложение, даже когда оно убрано из недавних. Показывает, что говорит ваш сервер"
      >
        <Button disabled={isRunning} onClick={run}>
          Проверить
        </Button>
      </SettingsRow>
      <Report text={report} copied={isDone ? 'Отчёт об уведомлениях скопирован' : undefined}>
        <ProblemReportButton
          kind="push"
          title="Проверка уведомлений"
          withAppLog
          getText={() => report ?? ''}
        />
      </Report>
      {isNativeAndroid() && (
        <SettingsRow
          title="Адрес для пробного пуша"
          description="Скопируйте и вставьте в консоли Firebase, чтобы проверить доставку при закрытом приложении"
        >
          <Button onClick={copyAddress}>Скопировать</Button>
        </SettingsRow>
      )}
    </>
  );
}

async function describePush(): Promise<string> {
  if (!isNativeAndroid()) return webPushDiagnostics();
  const isSupported = await checkServerPushSupport();
  const registered = await registerTokenWithGateway();
  // The gateway's confirmation comes separately from the result of the registration. Reading the
  // state without this pause could report it as missing too early.
  await new Promise((resolve) => setTimeout(resolve, CONFIRMATION_MS));
  const { token, node, gatewayJid, gatewayAck } = getPushState();
  // Without a token the server isn't asked at all; a result of the same shape takes the place of
  // its answer, so the report line needs no special case.
  const enabled = token
    ? await enableServerPush()
    : { ok: false, error: 'нет адреса для уведомлений' };
  // Read a second time because enabling may have changed the error since the first reading.
  const { error } = getPushState();
  // Only the first 12 characters go into the report, since it can be copied and sent to others.
  const address = token ? `есть (${token.slice(0, SHOWN_OF_ADDRESS)}…)` : 'нет';
  return [
    `адрес уведомлений: ${address}`,
    `сервер умеет пуш: ${isSupported === null ? 'не ответил' : isSupported ? 'да' : 'НЕТ'}`,
    `шлюз: ${gatewayJid || 'не определён'}`,
    `адрес отдан шлюзу: ${registered.ok ? 'да' : `нет – ${registered.error ?? '?'}`}`,
    `шлюз подтвердил: ${gatewayAck ? 'да' : 'нет'}`,
    `включение: ${enabled.ok ? 'принято сервером' : `отказ – ${enabled.error ?? '?'}`}`,
    `устройство: ${node}`,
    ...(error ? [`ошибка: ${error}`] : []),
  ].join('\n');
}

/** The whole address goes only where its owner puts it: who has it can wake the phone. */
function copyAddress(): void {
  const { token } = getPushState();
  if (token) void copyText(token, 'Адрес скопирован');
  else showToast('Адреса пока нет – нажмите «Проверить»');
}
