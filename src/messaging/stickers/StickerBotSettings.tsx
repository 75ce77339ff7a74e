import { SettingsRow } from '../../kit/SettingsRow';
import { TextField } from '../../kit/TextField';
import { TELEGRAM_RELAY_URL } from '../../platform/build';
import { useSettings } from '../../platform/settings';

export const BOT_TOKEN_FIELD = 'telegram-bot-token';

/** The bot through which sticker packs come from Telegram. */
export function StickerBotSettings() {
  const token = useSettings((settings) => settings.telegramBotToken);
  return (
    <>
      <h3 className="settings-heading">Стикеры Telegram</h3>
      <SettingsRow title="Токен бота" as="label">
        <TextField
          id={BOT_TOKEN_FIELD}
          type="password"
          autoComplete="off"
          placeholder="токен своего бота"
          value={token}
          onChange={({ target }) =>
            useSettings.getState().patch({ telegramBotToken: target.value.trim() })
          }
        />
      </SettingsRow>
      <p className="settings-note">{describeRoad(TELEGRAM_RELAY_URL)}</p>
    </>
  );
}

function describeRoad(relayUrl: string): string {
  const bot =
    'Паки по ссылкам t.me/addstickers скачиваются через вашего бота, встроенного нет. Токен хранится только на этом устройстве';
  if (!relayUrl) return `${bot}.`;
  return `${bot}, но запросы с ним идут через посредника: ${new URL(relayUrl).host}.`;
}
