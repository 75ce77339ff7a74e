import { useEffect, useState } from 'react';
import { phonePlugin } from '../../bridge/mobile';
import { Button } from '../../kit/Button';
import { SettingsRow } from '../../kit/SettingsRow';
import {
  getBatteryOptimizationState,
  openAutostartSettings,
  requestIgnoreBatteryOptimization,
} from '../../platform/background';

/** The system asks its user, who answers about this fast. */
const ANSWER_MS = 1500;

/** Whether messages and calls reach a phone while the app isn't open. */
export function PhoneBackgroundRows() {
  const hasService = phonePlugin('KeepAlive') !== undefined;
  return (
    <>
      <BatteryRow hasService={hasService} />
      <SettingsRow
        isLong
        title="Если приложение убрать из недавних"
        description="Смахнули карточку – пуш покажет сообщение и звонок и поднимет приложение. На Realme, Xiaomi и Huawei смахивание часто выключает приложение совсем: без автозапуска пуш не придёт, пока его не откроют. Свернуть кнопкой «Назад» или «Домой» – связь продолжит работать"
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
  const [isIgnored, setIgnored] = useState<boolean | null>(null);
  const read = () => void getBatteryOptimizationState().then(setIgnored);
  useEffect(read, []);

  async function ask() {
    await requestIgnoreBatteryOptimization();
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
