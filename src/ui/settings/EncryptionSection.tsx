import { useState } from 'react';
import { useSession } from '../../chats/store';
import { Button } from '../../kit/Button';
import { EncryptionSettingsPane } from '../../omemo/EncryptionSettingsPane';
import { KeyFileDialog, type KeyFileMode } from '../backup/KeyFileDialog';
import './EncryptionSection.css';

/** Who can read along, and how to move to another device. */
export function EncryptionSection() {
  return (
    <>
      <EncryptionSettingsPane />
      <h3 className="settings-heading">Переезд с паролем</h3>
      <KeyFileCard />
    </>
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
