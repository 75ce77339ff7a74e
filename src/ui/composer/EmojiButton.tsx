import { useEffect, useRef, useState } from 'react';
import { EmojiCell } from '../../kit/EmojiCell';
import { IconButton } from '../../kit/IconButton';
import { useEscape } from '../../kit/overlay';
import { walkGrid } from '../../kit/walk-grid';
import { useOutsideClick } from '../messages/useOutsideClick';
import './EmojiButton.css';

const PICKER_EMOJIS =
  '😀 😂 🥹 😍 😘 😎 🤔 🙄 😢 😭 😡 🤮 🥳 😴 🤝 👍 👎 👏 🙏 💪 ❤️ 🔥 ⭐ 🎉 💩 🚀 ✨ 💯 👀 🫡 🤷 🙈 💬 📎 🎤 📸';

interface EmojiButtonProps {
  onPick: (emoji: string) => void;
  /** The keyboard has nothing more to do here. */
  onLeave: () => void;
}

/** Offers emoji for the text, as many as the user likes. */
export function EmojiButton({ onPick, onLeave }: EmojiButtonProps) {
  const [opener, setOpener] = useState<'pointer' | 'key' | null>(null);
  return (
    <div className="emoji-button">
      <IconButton
        title="Смайлы"
        icon="emoji"
        aria-expanded={opener !== null}
        onMouseDown={keepFocus}
        onClick={({ detail }) => setOpener(opener ? null : detail === 0 ? 'key' : 'pointer')}
      />
      {opener && (
        <EmojiPicker
          takesFocus={opener === 'key'}
          onPick={onPick}
          onClose={() => setOpener(null)}
          onLeave={onLeave}
        />
      )}
    </div>
  );
}

interface EmojiPickerProps extends EmojiButtonProps {
  takesFocus: boolean;
  onClose: () => void;
}

function EmojiPicker({ takesFocus, onPick, onClose, onLeave }: EmojiPickerProps) {
  const pickerRef = useRef<HTMLDivElement>(null);
  useOutsideClick(pickerRef, '.emoji-button', onClose);
  useEscape(() => {
    onClose();
    onLeave();
  });
  useEffect(() => {
    if (takesFocus) pickerRef.current?.querySelector('button')?.focus();
  }, [takesFocus]);
  return (
    <div
      ref={pickerRef}
      className="emoji-picker"
      role="toolbar"
      aria-label="Смайлы"
      onKeyDown={walkGrid}
      onMouseDown={keepFocus}
    >
      {PICKER_EMOJIS.split(' ').map((emoji, index) => (
        <EmojiCell
          key={emoji}
          emoji={emoji}
          tabIndex={index === 0 ? 0 : -1}
          onClick={() => onPick(emoji)}
        />
      ))}
    </div>
  );
}

/** Who picks with the mouse goes on writing, and a phone keeps its keyboard. */
function keepFocus(event: { preventDefault(): void }): void {
  event.preventDefault();
}
