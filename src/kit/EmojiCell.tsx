import type { ComponentProps } from 'react';
import './buttons.css';

/** One emoji of several that are offered. */
export function EmojiCell({ emoji, ...button }: ComponentProps<'button'> & { emoji: string }) {
  return (
    <button type="button" className="emoji-cell" title={emoji} {...button}>
      {emoji}
    </button>
  );
}
