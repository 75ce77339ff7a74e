import { type FormEvent, useState } from 'react';
import { bareJid } from '../../common/jid';
import { Button } from '../../kit/Button';
import { ModalCard } from '../../kit/ModalCard';
import { postponeBackupGate, resolveBackupGate, useBackupGate } from '../../omemo/backup-gate';
import { usePeopleWithoutDevices } from '../../omemo/devices-to-check';
import { logoutXmpp } from '../../session/logout';
import { Icon } from '../../visuals/icons';
import { BackupPasswordFields } from './BackupPasswordFields';
import { OldDeviceWarning, WorkState } from './KeyFileDialog';
import { restoreFromKeyFile } from './key-files';
import { MIN_PASSWORD_LENGTH } from './pack';
import { useWork } from './useWork';
import './BackupGateDialog.css';

/** Asks where the keys of an account come from that has none to use on this device. */
export function BackupGateDialog() {
  const gate = useBackupGate((state) => state.gate);
  if (!gate || gate.isPostponed) return null;
  const { account, isUnreadable } = gate;
  return <OpenGate key={`${account} ${isUnreadable}`} {...gate} />;
}

function OpenGate({ account, isUnreadable }: { account: string; isUnreadable: boolean }) {
  const [isRestoring, setRestoring] = useState(false);
  const isFirstDevice = usePeopleWithoutDevices([bareJid(account)]).length > 0;
  const restore = () => setRestoring(true);
  return (
    <ModalCard
      key={String(isRestoring)}
      label="Ключ шифрования"
      className="backup-gate"
      onClose={isUnreadable && !isRestoring ? postpone : undefined}
    >
      <span className="backup-gate-emblem">
        <Icon name="lock" size={30} />
      </span>
      {isRestoring ? (
        <RestoreStep onBack={() => setRestoring(false)} />
      ) : isUnreadable ? (
        <UnreadableKeys onRestore={restore} />
      ) : (
        <NoKeys isFirstDevice={isFirstDevice} onRestore={restore} />
      )}
    </ModalCard>
  );
}

function NoKeys({ isFirstDevice, onRestore }: { isFirstDevice: boolean; onRestore: () => void }) {
  return (
    <>
      {/* Whoever has just typed a password must not choose by one more Enter. */}
      <h2 tabIndex={-1} data-first-focus>
        Это устройство без ключа
      </h2>
      <p>
        Если перенесли чат с телефона или компьютера – восстановите файл переезда. Если аппарат
        новый – так и скажите, заведём новый ключ. Пока не выберете, шифрованные сообщения не уйдут.
      </p>
      <Button kind={isFirstDevice ? 'plain' : 'primary'} onClick={onRestore}>
        Восстановить из файла
      </Button>
      <NewDeviceButton isLikely={isFirstDevice} />
      <Button onClick={() => void logoutXmpp()}>Выйти из аккаунта</Button>
      <small>Если аппарат чужой или аккаунт не ваш, выйдите: ключа здесь не появится.</small>
    </>
  );
}

function UnreadableKeys({ onRestore }: { onRestore: () => void }) {
  return (
    <>
      <h2>Не читаются ключи шифрования</h2>
      <p>Без них новые сообщения не открываются, а ваши не уходят. Прежняя переписка на месте.</p>
      <p>
        Если есть файл переезда, восстановите из него прежний ключ. Иначе нажмите «Это новый
        аппарат», и переписка пойдёт дальше с новым ключом. Близких попросите подтвердить ваше новое
        устройство и ещё раз прислать то, что не открылось.
      </p>
      <Button kind="primary" onClick={onRestore}>
        Восстановить из файла
      </Button>
      <NewDeviceButton />
      {/* The question may come while somebody is typing. */}
      <Button data-first-focus onClick={postpone}>
        Подождать
      </Button>
      <small>Если вам помогают с компьютером, сначала посоветуйтесь.</small>
    </>
  );
}

function RestoreStep({ onBack }: { onBack: () => void }) {
  const [password, setPassword] = useState('');
  const { isBusy, error, run, giveUp } = useWork();
  const isShort = password.trim().length < MIN_PASSWORD_LENGTH;

  function submit(event: FormEvent) {
    event.preventDefault();
    void run((signal) => restoreFromKeyFile(password, 'Ключ восстановлен', signal));
  }

  return (
    <form onSubmit={submit}>
      <h2>Восстановить из файла</h2>
      <BackupPasswordFields password={password} setPassword={setPassword} />
      <OldDeviceWarning />
      <WorkState isBusy={isBusy} error={error} />
      <Button type="submit" kind="primary" disabled={isBusy || isShort}>
        Выбрать файл
      </Button>
      <Button
        onClick={() => {
          giveUp();
          onBack();
        }}
      >
        Назад
      </Button>
    </form>
  );
}

function postpone(): void {
  postponeBackupGate(true);
}

function NewDeviceButton({ isLikely = false }: { isLikely?: boolean }) {
  return (
    <Button kind={isLikely ? 'primary' : 'plain'} onClick={() => resolveBackupGate('new')}>
      Это новый аппарат
    </Button>
  );
}
