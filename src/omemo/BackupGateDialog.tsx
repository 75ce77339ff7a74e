import { Button } from '../kit/Button';
import { ModalCard } from '../kit/ModalCard';
import { logoutXmpp } from '../session/logout';
import { Icon } from '../visuals/icons';
import { postponeBackupGate, resolveBackupGate, useBackupGate } from './backup-gate';
import './BackupGateDialog.css';

/** Asks where the keys of an account come from that has none to use on this device. */
export function BackupGateDialog() {
  const gate = useBackupGate((state) => state.gate);
  if (!gate || gate.isPostponed) return null;
  const { isUnreadable } = gate;
  return (
    <ModalCard
      key={String(isUnreadable)}
      label="Ключ шифрования"
      className="backup-gate"
      onClose={isUnreadable ? postpone : undefined}
    >
      <span className="backup-gate-emblem">
        <Icon name="lock" size={30} />
      </span>
      {isUnreadable ? <UnreadableKeys /> : <NoKeys />}
    </ModalCard>
  );
}

function NoKeys() {
  return (
    <>
      <h2>Это устройство без ключа</h2>
      <p>
        Если аппарат новый – так и скажите, заведём новый ключ. Пока не выберете, шифрованные
        сообщения не уйдут.
      </p>
      <NewDeviceButton />
      <Button onClick={() => void logoutXmpp()}>Выйти из аккаунта</Button>
      <small>Если аппарат чужой или аккаунт не ваш, выйдите: ключа здесь не появится.</small>
    </>
  );
}

function UnreadableKeys() {
  return (
    <>
      <h2>Не читаются ключи шифрования</h2>
      <p>Без них новые сообщения не открываются, а ваши не уходят. Прежняя переписка на месте.</p>
      <p>
        Нажмите «Это новый аппарат», и переписка пойдёт дальше с новым ключом. Близких попросите
        подтвердить ваше новое устройство и ещё раз прислать то, что не открылось.
      </p>
      <NewDeviceButton />
      {/* The question may come while somebody is typing. */}
      <Button data-first-focus onClick={postpone}>
        Подождать
      </Button>
      <small>Если вам помогают с компьютером, сначала посоветуйтесь.</small>
    </>
  );
}

function postpone(): void {
  postponeBackupGate(true);
}

function NewDeviceButton() {
  return (
    <Button kind="primary" onClick={() => resolveBackupGate('new')}>
      Это новый аппарат
    </Button>
  );
}
