import { type FormEvent, useState } from 'react';
import { Button } from '../../kit/Button';
import { ModalCard } from '../../kit/ModalCard';
import { BackupPasswordFields } from './BackupPasswordFields';
import { restoreFromKeyFile, saveKeyFile } from './key-files';
import { MIN_PASSWORD_LENGTH } from './pack';
import { useWork } from './useWork';
import './KeyFileDialog.css';

/** Whether keys and chats go into a file, or come out of one. */
export type KeyFileMode = 'export' | 'import';

export function KeyFileDialog({ mode, onClose }: { mode: KeyFileMode; onClose: () => void }) {
  const [password, setPassword] = useState('');
  const [again, setAgain] = useState('');
  const { isBusy, error, setError, run, giveUp } = useWork();
  const isExport = mode === 'export';
  const title = isExport ? 'Сохранить переезд' : 'Восстановить из файла';

  async function submit(event: FormEvent) {
    event.preventDefault();
    if (password.trim().length < MIN_PASSWORD_LENGTH) {
      setError('Пароль от 8 символов');
      return;
    }
    if (isExport && password !== again) {
      setError('Пароли не совпали');
      return;
    }
    const isDone = await run((signal) =>
      isExport
        ? saveKeyFile(password, signal)
        : restoreFromKeyFile(password, 'Ключ и история на месте', signal),
    );
    if (isDone) onClose();
  }

  function cancel() {
    giveUp();
    onClose();
  }

  return (
    <ModalCard label={title} className="key-file" onClose={cancel}>
      <h2>{title}</h2>
      <form onSubmit={submit}>
        <p>Пароль только у вас. Файл на сайте или в облаке бесполезен без него.</p>
        <BackupPasswordFields
          password={password}
          setPassword={setPassword}
          again={again}
          setAgain={isExport ? setAgain : undefined}
        />
        {isExport && (
          <p className="key-file-warning">
            Фото и файлы в переезд не входят. Те, которых уже нет на сервере, сохраните отдельно.
          </p>
        )}
        <OldDeviceWarning />
        <WorkState isBusy={isBusy} error={error} />
        <div className="modal-actions">
          <Button onClick={cancel}>Отмена</Button>
          <Button type="submit" kind="primary" disabled={isBusy}>
            {isExport ? 'Сохранить файл' : 'Выбрать файл'}
          </Button>
        </div>
      </form>
    </ModalCard>
  );
}

export function OldDeviceWarning() {
  return (
    <p className="key-file-warning">
      После переезда не открывайте Orvanta на старом устройстве: два устройства с одним ключом
      портят друг другу сообщения.
    </p>
  );
}

export function WorkState({ isBusy, error }: { isBusy: boolean; error: string }) {
  if (isBusy) return <output className="key-file-state">Подождите, идёт работа…</output>;
  if (!error) return null;
  return (
    <p className="key-file-state error" role="alert">
      {error}
    </p>
  );
}
