import type { MouseEvent } from 'react';
import { EmojiCell } from '../../kit/EmojiCell';
import { IconButton } from '../../kit/IconButton';
import { QUICK_EMOJIS } from '../../messaging/sending/reaction-emojis';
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
        <EmojiCell key={emoji} emoji={emoji} onClick={() => onPick(emoji)} />
      ))}
      <IconButton title="Ещё реакции" icon="arrow-down" size="small" onClick={openAll} />
    </div>
  );
}
