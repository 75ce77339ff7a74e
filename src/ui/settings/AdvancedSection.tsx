import { SettingsRow } from '../../kit/SettingsRow';
import { DEFAULT_CHAT_DOMAIN } from '../../platform/build';
import { useSettings } from '../../platform/settings';
import { storedServerAddress } from '../../session/address';

export function AdvancedSection() {
  const xmppDomain = useSettings((settings) => settings.xmppDomain);
  const xmppWsUrl = useSettings((settings) => settings.xmppWsUrl);
  const { patch } = useSettings.getState();
  const domain = xmppDomain || DEFAULT_CHAT_DOMAIN;
  return (
    <>
      <h3 className="settings-heading">Сервер (перезайти после смены)</h3>
      <AddressRow
        title="XMPP домен"
        value={xmppDomain}
        placeholder={DEFAULT_CHAT_DOMAIN}
        onChange={(text) => patch({ xmppDomain: text })}
      />
      <AddressRow
        title="WebSocket URL"
        value={xmppWsUrl}
        placeholder="wss://…"
        onChange={(text) => patch({ xmppWsUrl: text })}
      />
      <p className="settings-note">
        Сейчас в сессии: {domain} · {storedServerAddress(domain, { xmppDomain, xmppWsUrl })}
      </p>
    </>
  );
}

interface AddressRowProps {
  title: string;
  value: string;
  placeholder: string;
  onChange: (text: string) => void;
}

function AddressRow({ title, value, placeholder, onChange }: AddressRowProps) {
  return (
    <SettingsRow title={title} as="label">
      <input
        type="text"
        className="settings-field"
        inputMode="url"
        autoCapitalize="none"
        autoComplete="off"
        spellCheck={false}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </SettingsRow>
  );
}
