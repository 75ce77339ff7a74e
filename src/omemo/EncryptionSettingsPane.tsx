import { useEffect, useState } from 'react';
import { useSession } from '../chats/store';
import type { BareJid } from '../common/jid';
import { copyText } from '../kit/clipboard';
import { HelpPopover } from '../kit/HelpPopover';
import { IconButton } from '../kit/IconButton';
import { SettingsRow, ToggleRow } from '../kit/SettingsRow';
import { isMobileShell } from '../platform/detect';
import { useSettings } from '../platform/settings';
import { Fingerprint } from './DeviceRow';
import { omemoManager } from './manager';
import { OtherDevices } from './OtherDevices';
import './EncryptionSettingsPane.css';

const LOOK_AGAIN_MS = 1_000;

/** How the account's devices are encrypted for, and which of them take part. */
export function EncryptionSettingsPane() {
  const account = useSession(({ jid }) => jid);
  const isBlind = useSettings((settings) => settings.omemoBlindTrust !== false);
  return (
    <>
      <h3 className="settings-heading">Шифрование OMEMO</h3>
      <SettingsRow
        title="Сквозное шифрование включено"
        description="Замок 🔒 в чате. Ключи лежат локально на этом устройстве."
      >
        <span className="omemo-always">Всегда</span>
      </SettingsRow>
      <h3 className="settings-heading">
        Управление доверием
        <HelpPopover title="Подробнее о OMEMO и доверии">
          <p>
            У каждого устройства свой ключ, а отпечаток – его короткая запись. Если вы и собеседник
            видите одно и то же, между вами никого нет.
          </p>
          <p>
            Устройства, с которыми вы познакомились сразу, приложение принимает само. Появилось
            новое – оно ждёт, пока вы не сравните отпечаток: так чужой не войдёт в переписку под
            именем близкого человека.
          </p>
        </HelpPopover>
      </h3>
      <ToggleRow
        title="Слепое доверие"
        description="Доверие при первом знакомстве. Новые устройства знакомого собеседника всегда нужно проверить по отпечатку."
        checked={isBlind}
        onChange={(omemoBlindTrust) => useSettings.getState().patch({ omemoBlindTrust })}
      />
      <p className="settings-note">
        Сообщения <b>не уходят открытым текстом</b>, если OMEMO не удался. Устройства контакта:{' '}
        {isMobileShell() ? 'долгое нажатие на чат' : 'ПКМ по чату'} → «Устройства OMEMO».
      </p>
      <h3 className="settings-heading">Отпечаток для данного устройства</h3>
      {account ? (
        <ThisDevice key={account} account={account} />
      ) : (
        <p className="settings-note">Войдите в аккаунт, чтобы увидеть отпечаток</p>
      )}
    </>
  );
}

/** What others compare with what they see, and below it the account's other devices. */
function ThisDevice({ account }: { account: BareJid }) {
  const own = useOwnKey();
  if (own === 'loading') return <p className="settings-note">Загрузка…</p>;
  if (!own) {
    return <p className="settings-note">Отпечаток недоступен – OMEMO ещё инициализируется</p>;
  }
  const { deviceId, fingerprint } = own;
  return (
    <>
      <div className="omemo-own">
        <Fingerprint text={fingerprint} />
        <small>Это устройство · ID {deviceId}</small>
        <IconButton
          title="Копировать"
          icon="copy"
          onClick={() => copyText(`${fingerprint}\nDevice-ID: ${deviceId}`)}
        />
      </div>
      <OtherDevices account={account} />
    </>
  );
}

/** Right after a login the keys are still on their way. */
function useOwnKey() {
  type OwnKey = Awaited<ReturnType<typeof omemoManager.getFingerprint>>;
  const [own, setOwn] = useState<OwnKey | 'loading'>('loading');
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isShown = true;
    async function look() {
      const key = omemoManager.getDeviceId() === null ? null : await omemoManager.getFingerprint();
      if (!isShown) return;
      setOwn(key);
      if (!key) timer = setTimeout(look, LOOK_AGAIN_MS);
    }
    void look();
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, []);
  return own;
}
