import { useEffect, useState } from 'react';
import { getBridge } from '../../bridge/bridge';
import { useSession } from '../../chats/store';
import { Button } from '../../kit/Button';
import { SettingsRow } from '../../kit/SettingsRow';
import { showToast } from '../../kit/toast';
import { appLog } from '../../platform/log';
import { openProfileFolder, saveAccount } from '../../platform/profile';
import { FolderButton } from './FolderButton';
import { askToLogOut } from './log-out';

export function AccountSection() {
  const jid = useSession((session) => session.jid);
  const isOnline = useSession((session) => session.conn === 'online');
  return (
    <>
      <SettingsRow title="Текущий JID" description={isOnline ? 'В сети' : 'Не в сети'}>
        <code className="settings-value">{jid ?? '-'}</code>
      </SettingsRow>
      {getBridge().profileOpenFolder && <ProfileFolder />}
      <SettingsRow
        title="Выйти из аккаунта"
        description="Сворачивает сессию. Пароль останется, если сохранён. Автовход выключится"
      >
        <Button kind="danger" onClick={askToLogOut}>
          Выйти
        </Button>
      </SettingsRow>
      <SettingsRow
        title="Забыть сохранённый пароль"
        description="Удалит сохранённый аккаунт с этого устройства"
      >
        <Button kind="danger" onClick={forgetAccount}>
          Забыть
        </Button>
      </SettingsRow>
    </>
  );
}

function ProfileFolder() {
  const [path, setPath] = useState('');
  useEffect(() => {
    getBridge()
      .profilePath?.()
      .then(setPath, (error) => appLog.warn('settings', 'profilePath failed', error));
  }, []);
  return (
    <SettingsRow
      title="Папка профиля"
      description={
        <>
          Здесь хранятся логин и настройки.
          {path && (
            <>
              {' '}
              Файл: <code>{path}</code>
            </>
          )}
        </>
      }
    >
      <FolderButton open={openProfileFolder} />
    </SettingsRow>
  );
}

async function forgetAccount() {
  try {
    await saveAccount(null);
    showToast('Сохранённый аккаунт удалён');
  } catch (error) {
    appLog.warn('settings', 'account not forgotten', error);
    showToast('Не удалось удалить сохранённый аккаунт');
  }
}
