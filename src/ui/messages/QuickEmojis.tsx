import type { MouseEvent } from 'react';
import { QUICK_EMOJIS } from '../../messaging/reaction-emojis';
import { Icon } from '../../visuals/icons';
import './QuickEmojis.css';

interface QuickEmojisProps {
  onPick: (emoji: string) => void;
  /** Asks for all the others, at a point of the window. */
  onMore: (x: number, y: number) => void;
}

/** The reactions that people give most. */
export function QuickEmojis({ onPick, onMore }: QuickEmojisProps) {
  function openAll(event: MouseEvent<HTMLElement>) {
    const { left, bottom } = event.currentTarget.getBoundingClientRect();
    onMore(left, bottom + 6);
  }
  return (
    <div className="quick-emojis">
      {QUICK_EMOJIS.map((emoji) => (
        <button key={emoji} type="button" title={emoji} onClick={() => onPick(emoji)}>
          {emoji}
        </button>
      ))}
      <button type="button" title="Ещё реакции" onClick={openAll}>
        <Icon name="arrow-down" size={16} />
      </button>
    </div>
  );
}
