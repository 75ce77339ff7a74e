import { useState } from 'react';
import type { BareJid } from '../common/jid';
import { Button } from '../kit/Button';
import { copyText } from '../kit/clipboard';
import { IconButton } from '../kit/IconButton';
import { askFirst } from '../kit/question';
import { showError, showToast } from '../kit/toast';
import { DeviceRow } from './DeviceRow';
import { omemoManager } from './manager';
import { IF_STOLEN } from './trust';
import { useDeviceList } from './useDeviceList';
import './OtherDevices.css';

const PURGE_QUESTION = [
  'Удалить публичные ключи других ваших устройств с сервера?',
  '',
  'В списке OMEMO останется только это устройство (Orvanta).',
  'Телефон снова появится после следующего входа там.',
  'Полезно, если накопились «мёртвые» device id.',
  'Украденное устройство уберите крестиком в списке: тогда о нём узнают и ваши близкие.',
].join('\n');

/** The account's other devices, and what the user can do about them. */
export function OtherDevices({ account }: { account: BareJid }) {
  const { devices, isLoading, error, reload } = useDeviceList(account, omemoManager.listOwnDevices);
  const [showsInactive, setShowsInactive] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const active = devices.filter(({ fingerprint }) => fingerprint);
  const hasInactive = active.length < devices.length;
  const shown = showsInactive ? devices : active;

  /** One after the other: each changes the list on the server. */
  async function run(action: () => Promise<void>): Promise<void> {
    setBusy(true);
    try {
      await action();
      await reload();
    } catch (failure) {
      showError(failure);
    } finally {
      setBusy(false);
    }
  }

  /** There is too much to read for a few seconds. */
  async function diagnose(): Promise<void> {
    showToast(await omemoManager.diagnoseAndFix(), { sticky: true, topic: 'diagnosis' });
  }

  async function remove(deviceId: number): Promise<void> {
    const question = `Убрать устройство ${deviceId} из списка OMEMO на сервере?\n\n${IF_STOLEN}`;
    if (!(await askFirst(question, 'Убрать'))) return;
    await run(() => omemoManager.removeOwnDeviceFromList(deviceId));
  }

  async function removeOthers(): Promise<void> {
    if (!(await askFirst(PURGE_QUESTION, 'Удалить'))) return;
    await run(async () => {
      const { length } = await omemoManager.purgeOtherOwnDevices();
      const kept = omemoManager.getDeviceId();
      showToast(
        length > 0
          ? `Удалено устройств: ${length}. Остался device ${kept}.`
          : 'Лишних устройств не было.',
      );
    });
  }

  return (
    <>
      <h3 className="settings-heading">Другие устройства, подключённые к вашей учётной записи</h3>
      {error && (
        <p className="omemo-list-error" role="alert">
          {error}
        </p>
      )}
      {shown.length > 0 && (
        <ul className="omemo-devices">
          {shown.map((device) => (
            <DeviceRow key={device.deviceId} owner={account} device={device}>
              <IconButton
                title="Копировать отпечаток"
                icon="copy"
                disabled={!device.fingerprint}
                onClick={() => copyText(device.fingerprint)}
              />
              <IconButton
                title="Убрать из списка на сервере"
                icon="close"
                kind="danger"
                disabled={isBusy}
                onClick={() => remove(device.deviceId)}
              />
            </DeviceRow>
          ))}
        </ul>
      )}
      {shown.length === 0 && !error && (
        <p className="settings-note">
          {isLoading
            ? 'Загрузка устройств…'
            : `Других устройств в списке OMEMO нет${hasInactive ? ' (включите «неактивные»)' : ''}.`}
        </p>
      )}
      {hasInactive && (
        <label className="omemo-inactive">
          <input
            type="checkbox"
            checked={showsInactive}
            onChange={(event) => setShowsInactive(event.target.checked)}
          />
          Показать неактивные устройства
        </label>
      )}
      <div className="settings-actions">
        <Button disabled={isLoading || isBusy} onClick={reload}>
          Обновить список
        </Button>
        <Button
          title="Заново опубликовать bundle и device list"
          disabled={isBusy}
          onClick={() => run(omemoManager.forceAnnounce)}
        >
          Опубликовать ключи снова
        </Button>
        <Button
          title="Проверить: наш rid в списке? опубликованный ключ = локальный? Чинит автоматически"
          disabled={isBusy}
          onClick={() => run(diagnose)}
        >
          Диагностика OMEMO
        </Button>
        {devices.length > 0 && (
          <Button kind="danger" disabled={isBusy} onClick={removeOthers}>
            Удалить публичные ключи…
          </Button>
        )}
      </div>
    </>
  );
}
