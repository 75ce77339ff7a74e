/*
 * Tells the user whether the phone keeps the app reachable in the background and offers the system
 * settings that help. The presence of the `KeepAlive` plugin decides which buttons appear, and
 * together with the push gateway it decides which promise is shown. The battery row reads its
 * state on mounting and again after a request, since the request's own result isn't used.
 */
import { useEffect, useState } from 'react';
import { isNativeAndroid, phonePlugin } from '../../bridge/mobile';
import { Button } from '../../kit/Button';
import { SettingsRow } from '../../kit/SettingsRow';
import {
  getBatteryOptimizationState,
  openAutostartSettings,
  requestIgnoreBatteryOptimization,
} from '../../platform/background';
import { gatewayJid } from '../../session/push/gateway';

/** The system asks its user, who answers about this fast. */
const ANSWER_MS = 1500;

const WOKEN =
  'Смахнули карточку – пуш покажет сообщение и звонок и поднимет приложение. На Realme, Xiaomi и Huawei смахивание часто выключает приложение совсем: без автозапуска пуш не придёт, пока его не откроют. Свернуть кнопкой «Назад» или «Домой» – связь продолжит работать';
const NOT_WOKEN =
  'Смахнули карточку – сообщения и звонки придут, только когда вы снова откроете приложение. Свёрнутое остаётся на связи, пока Android его не остановит';

/** Whether messages and calls reach a phone while the app isn't open. */
export function PhoneBackgroundRows() {
  const hasService = phonePlugin('KeepAlive') !== undefined;
  // A push needs a gateway, and on native Android the service as well. Android without `KeepAlive`
  // therefore gets the gloomier text even with a gateway, while outside native Android the gateway
  // alone is enough.
  const canBeWoken = gatewayJid() !== '' && (hasService || !isNativeAndroid());
  return (
    <>
      <BatteryRow hasService={hasService} />
      <SettingsRow
        isLong
        title="Если приложение убрать из недавних"
        description={canBeWoken ? WOKEN : NOT_WOKEN}
      >
        {hasService ? (
          <Button onClick={openAutostartSettings}>Автозапуск</Button>
        ) : (
          <span className="settings-hint">как есть</span>
        )}
      </SettingsRow>
    </>
  );
}

function BatteryRow({ hasService }: { hasService: boolean }) {
  // Null means no answer yet or an unknown state. It has its own description, and the button stays
  // enabled; only a definite true disables it.
  const [isIgnored, setIgnored] = useState<boolean | null>(null);
  const read = () => void getBatteryOptimizationState().then(setIgnored);
  useEffect(read, []);

  async function ask() {
    await requestIgnoreBatteryOptimization();
    // The resolved request doesn't say what the user chose, so the state is read again after a
    // pause.
    setTimeout(read, ANSWER_MS);
  }

  return (
    <SettingsRow title="Экономия батареи" description={describeBattery(isIgnored)}>
      {hasService && (
        <Button disabled={isIgnored === true} onClick={ask}>
          {isIgnored ? 'Уже отключена' : 'Отключить'}
        </Button>
      )}
    </SettingsRow>
  );
}

function describeBattery(isIgnored: boolean | null): string {
  if (isIgnored === null) return 'Состояние неизвестно';
  if (isIgnored) return 'Отключена для Orvanta – это правильно';
  return 'Включена: Android будет рвать соединение при погашенном экране, и сообщения перестанут приходить';
}
