import { ModalCard } from '../kit/ModalCard';
import { Icon } from '../visuals/icons';
import { resolveBackupGate, useBackupGate } from './backup-gate';
import './BackupGateDialog.css';

/** Asks where the keys of an account come from that has none on this device. */
export function BackupGateDialog() {
  const isAsked = useBackupGate(({ gate }) => gate !== null);
  if (!isAsked) return null;
  return (
    <ModalCard label="Ключ шифрования" className="backup-gate">
      <span className="backup-gate-emblem">
        <Icon name="lock" size={30} />
      </span>
      <h2>Это устройство без ключа</h2>
      <p>
        Если аппарат новый – так и скажите, заведём новый ключ. Пока не выберете, шифрованные
        сообщения не уйдут.
      </p>
      <button
        type="button"
        className="modal-button primary"
        onClick={() => resolveBackupGate('new')}
      >
        Это новый аппарат
      </button>
    </ModalCard>
  );
}
