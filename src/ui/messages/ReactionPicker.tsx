import { type KeyboardEvent, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { isTouchPhone } from '../../kit/ContextMenu';
import { EmojiCell } from '../../kit/EmojiCell';
import { useBorrowedFocus, useClosingPress, useEscape } from '../../kit/overlay';
import { walkGrid } from '../../kit/walk-grid';
import { REACTION_GROUPS } from '../../messaging/sending/reaction-emojis';
import './ReactionPicker.css';

const MAX_WIDTH = 340;
const MAX_HEIGHT = 380;
const MAX_HEIGHT_SHARE = 0.6;
const MARGIN = 8;

interface ReactionPickerProps {
  /** Where it was asked for, in window pixels. */
  x: number;
  y: number;
  onPick: (emoji: string) => void;
  onClose: () => void;
}

/** All reactions, in groups. */
export function ReactionPicker({ x, y, onPick, onClose }: ReactionPickerProps) {
  const pickerRef = useRef<HTMLDivElement>(null);
  const [isSheet] = useState(isTouchPhone);
  const width = Math.min(MAX_WIDTH, window.innerWidth - 2 * MARGIN);
  const maxHeight = Math.min(MAX_HEIGHT, window.innerHeight * MAX_HEIGHT_SHARE);
  const left = Math.max(MARGIN, Math.min(x, window.innerWidth - width - MARGIN));
  const top = Math.max(MARGIN, Math.min(y, window.innerHeight - maxHeight - MARGIN));

  useEscape(onClose);
  useBorrowedFocus(pickerRef, (picker) => picker.querySelector('button')?.focus());
  useClosingPress(pickerRef, onClose);

  function handleKey(event: KeyboardEvent<HTMLElement>) {
    walkGrid(event);
    // Like a menu: what lies behind the picker is no place to go on from it.
    if (event.key !== 'Tab') return;
    event.preventDefault();
    onClose();
  }

  return createPortal(
    <div
      ref={pickerRef}
      className={isSheet ? 'reaction-picker sheet' : 'reaction-picker'}
      role="dialog"
      aria-label="Выбрать реакцию"
      style={isSheet ? undefined : { left, top, width, maxHeight }}
      onKeyDown={handleKey}
    >
      {REACTION_GROUPS.map(({ title, emojis }) => (
        <section key={title}>
          <h3>{title}</h3>
          <div className="reaction-picker-grid">
            {emojis.map((emoji) => (
              <EmojiCell
                key={emoji}
                emoji={emoji}
                tabIndex={-1}
                onClick={() => {
                  onPick(emoji);
                  onClose();
                }}
              />
            ))}
          </div>
        </section>
      ))}
    </div>,
    document.body,
  );
}
