/*
 * Draws the general settings: version and diagnostics, the behaviour of the desktop window, and
 * the sticker bot. The window rows appear only when the platform is detected as desktop. They read
 * their values from the shared settings store and write them back with `patch`, so the store
 * decides what the controls show. Launch at login is the exception: it also weighs what the system
 * itself reports, kept in local state.
 */
import { useEffect, useState } from 'react';
import { getBridge } from '../../bridge/bridge';
import { Choice } from '../../kit/Choice';
import { SettingsRow, ToggleRow } from '../../kit/SettingsRow';
import { StickerBotSettings } from '../../messaging/stickers/StickerBotSettings';
import { detectPlatform } from '../../platform/detect';
import { appLog } from '../../platform/log';
import { useSettings } from '../../platform/settings';
import { VersionAndDiagnostics } from './VersionAndDiagnostics';

const START_CHOICES = [
  { id: 'always', name: 'Всегда' },
  { id: 'min', name: 'Свёрнуто' },
] as const;

export function GeneralSection() {
  return (
    <>
      <VersionAndDiagnostics />
      {detectPlatform() === 'desktop' && <WindowSettings />}
      <StickerBotSettings />
    </>
  );
}

function WindowSettings() {
  const openAtLogin = useSettings((settings) => settings.openAtLogin);
  const startMinimized = useSettings((settings) => settings.startMinimized);
  const closeToTray = useSettings((settings) => settings.closeToTray);
  const isSlow = useSettings((settings) => settings.disableHardwareAcceleration);
  const { patch } = useSettings.getState();

  // The choice is stored first and then passed to the shell. Where the bridge has no
  // `setCloseToTray`, the optional call cuts the whole chain short, `catch` included. A rejected
  // call is only logged, and the stored choice stays.
  function changeCloseToTray(on: boolean) {
    patch({ closeToTray: on });
    getBridge()
      .setCloseToTray?.(on)
      .catch((error) => appLog.warn('settings', 'setCloseToTray failed', error));
  }

  /** Windows has a list of its own, and its word counts. */
  const [isRefused, setRefused] = useState(false);
  // The system is asked once, on mounting. Without this bridge method `asked` is undefined and the
  // refusal stays false, so the stored setting alone decides what the toggle shows.
  useEffect(() => {
    const asked = getBridge().getOpenAtLogin?.();
    asked?.then(
      (system) => setRefused(!system.openAtLogin),
      (error) => appLog.warn('settings', 'getOpenAtLogin failed', error),
    );
  }, []);

  return (
    <>
      <h3 className="settings-heading">Поведение окна приложения</h3>
      <ToggleRow
        title="Запускать с Windows"
        description={
          openAtLogin && isRefused
            ? 'Выключено в самой Windows, в её списке автозагрузки. Этот переключатель включит снова'
            : 'Автозагрузка Orvanta при входе в систему'
        }
        checked={openAtLogin && !isRefused}
        onChange={(on) => {
          // The toggle shows `openAtLogin && !isRefused`. With a stored true and a refusal it
          // stands off, and a press sends true, which is what the store already holds. Without
          // this reset the toggle would go on showing off.
          setRefused(false);
          patch({ openAtLogin: on });
        }}
      />
      <SettingsRow
        title="Показывать при запуске"
        description="Окно Orvanta, когда её запускает сама Windows. «Свёрнуто» – только значок в трее"
      >
        <Choice
          label="Показывать при запуске"
          options={START_CHOICES}
          value={startMinimized ? 'min' : 'always'}
          disabled={!openAtLogin}
          onChange={(choice) => patch({ startMinimized: choice === 'min' })}
        />
      </SettingsRow>
      <ToggleRow
        title="Закрытие окна сворачивает в трей"
        description="Крестик прячет окно, приложение продолжает работать и принимать сообщения. Полный выход – правый клик по значку в трее"
        checked={closeToTray}
        onChange={changeCloseToTray}
      />
      <ToggleRow
        title="Отключить аппаратное ускорение"
        description="Если видео с камеры показывается сплошным зелёным – включите. Так бывает с виртуальными камерами вроде DroidCam или OBS. Применится после перезапуска приложения"
        checked={isSlow}
        onChange={(on) => patch({ disableHardwareAcceleration: on })}
      />
    </>
  );
}
