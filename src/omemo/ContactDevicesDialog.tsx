import { type BareJid, readableJid } from '../common/jid';
import { Button } from '../kit/Button';
import { ModalCard } from '../kit/ModalCard';
import { DeviceRow } from './DeviceRow';
import { omemoManager } from './manager';
import { useDeviceList } from './useDeviceList';
import './ContactDevicesDialog.css';

interface ContactDevicesDialogProps {
  jid: BareJid;
  name: string;
  onClose: () => void;
}

/** Where the user compares the fingerprints of another person's devices. */
export function ContactDevicesDialog({ jid, name, onClose }: ContactDevicesDialogProps) {
  const { devices, isLoading, error, reload } = useDeviceList(jid, () =>
    omemoManager.listContactDevices(jid),
  );
  return (
    <ModalCard label="OMEMO устройства контакта" className="contact-devices" onClose={onClose}>
      <h2>Устройства OMEMO</h2>
      <p className="contact-devices-owner">
        {name} · {readableJid(jid)}
      </p>
      <p>
        Сверьте отпечаток с собеседником голосом или лично. Новое устройство получит сообщения после
        вашей проверки.
      </p>
      <p className="contact-devices-owner">
        Свой отпечаток собеседник найдёт на том устройстве: Параметры → Шифрование.
      </p>
      {error && (
        <p className="contact-devices-error" role="alert">
          {error}
        </p>
      )}
      {devices.length > 0 && (
        <ul className="omemo-devices">
          {devices.map((device) => (
            <DeviceRow key={device.deviceId} owner={jid} device={device} />
          ))}
        </ul>
      )}
      {devices.length === 0 && !error && (
        <p role="status">
          {isLoading ? 'Загрузка…' : 'У контакта нет опубликованных устройств OMEMO.'}
        </p>
      )}
      <div className="modal-actions">
        <Button disabled={isLoading} onClick={reload}>
          Обновить
        </Button>
        <Button kind="primary" data-first-focus onClick={onClose}>
          Готово
        </Button>
      </div>
    </ModalCard>
  );
}
