import { useState } from 'react';
import { useSession } from '../../chats/store';
import { Button } from '../../kit/Button';
import { KeyFileDialog, type KeyFileMode } from '../../messaging/backup/KeyFileDialog';
import { ReceiveHistoryDialog } from '../../messaging/transfer/ReceiveHistoryDialog';
import { SendHistoryDialog } from '../../messaging/transfer/SendHistoryDialog';
import { EncryptionSettingsPane } from '../../omemo/EncryptionSettingsPane';
import './EncryptionSection.css';

/** Who can read along, and how to move to another device. */
export function EncryptionSection() {
  return (
    <>
      <EncryptionSettingsPane />
      <h3 className="settings-heading">Перенос истории</h3>
      <HistoryCard />
      <h3 className="settings-heading">Переезд с паролем</h3>
      <KeyFileCard />
    </>
  );
}

function HistoryCard() {
  const isLoggedOut = useSession((session) => !session.jid);
  const [mode, setMode] = useState<'receive' | 'send' | null>(null);
  const Dialog = mode === 'receive' ? ReceiveHistoryDialog : SendHistoryDialog;
  return (
    <div className="moving-card">
      <b>История на новое устройство</b>
      <small>
        Старые зашифрованные сообщения новое устройство расшифровать не может (ключи ратчета ушли
        вперёд). Поэтому история переносится напрямую: старое устройство одобряет новое по коду и
        отдаёт свою расшифрованную копию – архив едет зашифрованным ключом из кода, сервер видит
        только шифр.
      </small>
      <div className="settings-actions">
        <Button disabled={isLoggedOut} onClick={() => setMode('receive')}>
          Получить историю (новое устройство)
        </Button>
        <Button disabled={isLoggedOut} onClick={() => setMode('send')}>
          Отправить историю на новое устройство
        </Button>
      </div>
      {mode && <Dialog onClose={() => setMode(null)} />}
    </div>
  );
}

function KeyFileCard() {
  const isLoggedOut = useSession((session) => !session.jid);
  const [mode, setMode] = useState<KeyFileMode | null>(null);
  return (
    <div className="moving-card">
      <b>Файл ключа и ленты</b>
      <small>
        Ключ этого устройства и расшифрованные чаты в одном файле. Пароль только у вас: без него
        файл – камень. Так можно переустановить приложение и не плодить призрак OMEMO. Позже камень
        можно будет положить в своё пространство.
      </small>
      <div className="settings-actions">
        <Button disabled={isLoggedOut} onClick={() => setMode('export')}>
          Сохранить переезд
        </Button>
        <Button disabled={isLoggedOut} onClick={() => setMode('import')}>
          Восстановить из файла
        </Button>
      </div>
      {mode && <KeyFileDialog mode={mode} onClose={() => setMode(null)} />}
    </div>
  );
}
