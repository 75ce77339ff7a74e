import { SettingsRow, ToggleRow } from '../../kit/SettingsRow';
import { nickFromJid } from '../../messaging/rooms/address';
import { announceNickColor } from '../../messaging/rooms/join';
import { useSettings } from '../../platform/settings';
import { NICK_COLOR_PALETTE, nickColorFromName } from '../../visuals/nick-colors';
import { readableNickColor } from '../messages/nick-color-of';
import { opensKeyboard } from '../parts/focus';
import './ChatsSection.css';

export function ChatsSection() {
  const enterToSend = useSettings((settings) => settings.enterToSend);
  const nickColor = useSettings((settings) => settings.nickColor);
  const nick = nickFromJid();
  const { patch } = useSettings.getState();

  function choose(color: string) {
    patch({ nickColor: color });
    void announceNickColor();
  }

  return (
    <>
      {!opensKeyboard() && (
        <ToggleRow
          title="Enter отправляет сообщение"
          description="Shift+Enter – новая строка"
          checked={enterToSend}
          onChange={(on) => patch({ enterToSend: on })}
        />
      )}
      <h3 className="settings-heading">Мой цвет в группах</h3>
      <SettingsRow
        title="Цвет никнейма"
        description="Видят все участники с Orvanta. Остальные клиенты показывают автоцвет."
      />
      <fieldset className="settings-cell nick-colors" aria-label="Цвет никнейма">
        <button
          type="button"
          title="Автоцвет из ника"
          aria-label="Автоцвет из ника"
          aria-pressed={nickColor === ''}
          onClick={() => choose('')}
        >
          А
        </button>
        {NICK_COLOR_PALETTE.map((color) => (
          <button
            key={color}
            type="button"
            title={color}
            aria-label={color}
            aria-pressed={nickColor === color}
            style={{ background: color }}
            onClick={() => choose(color)}
          />
        ))}
        <p className="nick-preview">
          <span>
            <b style={{ color: readableNickColor(nickColor || nickColorFromName(nick)) }}>{nick}</b>
            Так вас видят в группах
          </span>
        </p>
      </fieldset>
    </>
  );
}
