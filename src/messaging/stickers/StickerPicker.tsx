import { type MouseEvent, useEffect, useRef } from 'react';
import { EmojiCell } from '../../kit/EmojiCell';
import { CloseButton } from '../../kit/IconButton';
import { useEscape } from '../../kit/overlay';
import { useOutsideClick } from '../../kit/useOutsideClick';
import { walkGrid } from '../../kit/walk-grid';
import { StickerTab } from './StickerTab';
import type { StickerItem } from './sticker-packs';
import './StickerPicker.css';

const PICKER_EMOJIS =
  '😀 😂 🥹 😍 😘 😎 🤔 🙄 😢 😭 😡 🤮 🥳 😴 🤝 👍 👎 👏 🙏 💪 ❤️ 🔥 ⭐ 🎉 💩 🚀 ✨ 💯 👀 🫡 🤷 🙈 💬 📎 🎤 📸';

const TABS = { emoji: 'Смайлы', stickers: 'Стикеры' } as const;

export type PickerTab = keyof typeof TABS;

interface StickerPickerProps {
  tab: PickerTab;
  takesFocus: boolean;
  onTab: (tab: PickerTab) => void;
  onEmoji: (emoji: string) => void;
  onSticker: (sticker: StickerItem, picture: Blob) => void;
  onClose: () => void;
  onLeave: () => void;
}

/** The panel over the composer. It stands beside the button that opens it. */
export function StickerPicker(props: StickerPickerProps) {
  const { tab, takesFocus, onTab, onEmoji, onSticker, onClose, onLeave } = props;
  const pickerRef = useRef<HTMLElement>(null);

  function leave(): void {
    const hadFocus = pickerRef.current?.contains(document.activeElement);
    onClose();
    if (hadFocus || takesFocus) onLeave();
  }

  useOutsideClick(pickerRef, '.emoji-button', () => {
    // A question about a pack is asked over the panel.
    if (!document.querySelector('.modal')) onClose();
  });
  useEscape(leave);
  useEffect(() => {
    if (takesFocus) pickerRef.current?.querySelector('button')?.focus();
  }, [takesFocus]);

  return (
    <section
      ref={pickerRef}
      className="sticker-picker"
      aria-label="Смайлы и стикеры"
      onMouseDown={keepFocus}
    >
      {tab === 'emoji' ? (
        <div className="emoji-grid" role="toolbar" aria-label="Смайлы" onKeyDown={walkGrid}>
          {PICKER_EMOJIS.split(' ').map((emoji, index) => (
            <EmojiCell
              key={emoji}
              emoji={emoji}
              tabIndex={index === 0 ? 0 : -1}
              onClick={() => onEmoji(emoji)}
            />
          ))}
        </div>
      ) : (
        <StickerTab
          onSticker={(sticker, picture) => {
            onSticker(sticker, picture);
            leave();
          }}
        />
      )}
      <footer className="picker-tabs">
        {(Object.keys(TABS) as PickerTab[]).map((id) => (
          <button
            key={id}
            type="button"
            className="picker-tab"
            aria-pressed={id === tab}
            onClick={() => onTab(id)}
          >
            {TABS[id]}
          </button>
        ))}
        <CloseButton onClick={leave} />
      </footer>
    </section>
  );
}

/** Who picks with the mouse goes on writing, and a phone keeps its keyboard. */
function keepFocus(event: MouseEvent): void {
  if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
}
