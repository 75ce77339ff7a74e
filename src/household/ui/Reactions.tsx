/*
 * Offers a row of emoji buttons and, apart from it, draws the reactions that are now in the rooms
 * state. A click goes to sendReaction through report; the layer learns of reactions from the
 * store's list, so the two components pass nothing to each other.
 */
import type { CSSProperties } from 'react';
import { EmojiCell } from '../../kit/EmojiCell';
import { REACTION_EMOJIS, REACTION_MS, sendReaction } from '../reactions';
import { report } from './report';
import { useRooms } from './use-rooms';
import './Reactions.css';

const REACTION_LABELS: Readonly<Record<(typeof REACTION_EMOJIS)[number], string>> = {
  '\u2764\ufe0f': 'Сердце',
  '😂': 'Смешно',
  '👏': 'Аплодисменты',
  '🔥': 'Огонь',
  '😮': 'Ух ты',
  '😢': 'Грустно',
};

export function ReactionBar() {
  return (
    <fieldset className="rooms-reactions" aria-label="Реакции">
      {REACTION_EMOJIS.map((emoji) => (
        <EmojiCell
          key={emoji}
          emoji={emoji}
          title={REACTION_LABELS[emoji]}
          aria-label={REACTION_LABELS[emoji]}
          onClick={() => void report(sendReaction(emoji))}
        />
      ))}
    </fieldset>
  );
}

/** They rise at the edge of the window, beside each other. */
export function ReactionLayer() {
  const { reactions } = useRooms('reactions');
  if (reactions.length === 0) return null;
  // The index spreads the emoji sideways: 0 starts at 10%, 1 at 47%, 2 at 10 + 74 % 70 = 14%, so
  // neighbours stand apart and none starts beyond 79%.
  return (
    <div
      className="rooms-floating"
      style={{ '--time': `${REACTION_MS}ms` } as CSSProperties}
      aria-hidden
    >
      {reactions.map(({ id, emoji, name }, index) => (
        <span key={id} style={{ left: `${10 + ((index * 37) % 70)}%` }}>
          {emoji}
          <small>{name}</small>
        </span>
      ))}
    </div>
  );
}
