import { SettingsRow } from '../../kit/SettingsRow';
import { TextField } from '../../kit/TextField';
import { BuildConfig, DEFAULT_CHAT_DOMAIN } from '../../platform/build';
import { useSettings } from '../../platform/settings';
import { isUsualPlace, storedServerAddress } from '../../session/address';
import { CallCheckRow } from './diagnostics';

export function AdvancedSection() {
  const xmppDomain = useSettings((settings) => settings.xmppDomain);
  const xmppWsUrl = useSettings((settings) => settings.xmppWsUrl);
  const turnHost = useSettings((settings) => settings.turnHost);
  const turnUser = useSettings((settings) => settings.turnUser);
  const turnPassword = useSettings((settings) => settings.turnPassword);
  const passportRelayUrl = useSettings((settings) => settings.passportRelayUrl);
  const { patch } = useSettings.getState();
  const domain = xmppDomain || DEFAULT_CHAT_DOMAIN;

  function changeDomain(text: string) {
    const isFollowing = isUsualPlace({ xmppDomain, xmppWsUrl });
    patch({ xmppDomain: text, ...(isFollowing && { xmppWsUrl: '' }) });
  }

  return (
    <>
      <h3 className="settings-heading">Паспорт и боты Telegram</h3>
      <AddressRow
        title="Сервер привязки"
        description="Через него боты (магазин, VPN) подтверждают привязку и присылают вашу статистику. Пусто – не подключён."
        value={passportRelayUrl}
        placeholder="https://…"
        onChange={(text) => patch({ passportRelayUrl: text.trim() })}
      />
      <h3 className="settings-heading">Сервер (перезайти после смены)</h3>
      <AddressRow
        title="XMPP домен"
        value={xmppDomain}
        placeholder={DEFAULT_CHAT_DOMAIN}
        onChange={changeDomain}
      />
      <AddressRow
        title="WebSocket URL"
        value={xmppWsUrl}
        placeholder="wss://…"
        onChange={(text) => patch({ xmppWsUrl: text })}
      />
      <p className="settings-note">
        Следующий вход: {domain} · {storedServerAddress(domain, { xmppDomain, xmppWsUrl })}
      </p>
      <h3 className="settings-heading">Реле для звонков</h3>
      <AddressRow
        title="TURN host"
        description="Свой сервер, через который звонки соединяются и из мобильного интернета"
        value={turnHost}
        placeholder={BuildConfig.turn.host || 'turn.example.org'}
        onChange={(text) => patch({ turnHost: text })}
      />
      <AddressRow title="Логин" value={turnUser} onChange={(text) => patch({ turnUser: text })} />
      <AddressRow
        title="Пароль"
        type="password"
        value={turnPassword}
        onChange={(text) => patch({ turnPassword: text })}
      />
      <CallCheckRow />
    </>
  );
}

interface AddressRowProps {
  title: string;
  description?: string;
  type?: 'text' | 'password';
  value: string;
  placeholder?: string;
  onChange: (text: string) => void;
}

function AddressRow({ title, description, type = 'text', onChange, ...field }: AddressRowProps) {
  return (
    <SettingsRow title={title} description={description} as="label">
      <TextField
        type={type}
        inputMode="url"
        autoCapitalize="none"
        autoComplete="off"
        spellCheck={false}
        {...field}
        onChange={(event) => onChange(event.target.value)}
      />
    </SettingsRow>
  );
}
