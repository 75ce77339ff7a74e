import { useState } from 'react';
import { IconButton } from '../../kit/IconButton';
import { type PickerTab, StickerPicker } from '../../messaging/stickers/StickerPicker';
import type { StickerItem } from '../../messaging/stickers/sticker-packs';

interface EmojiButtonProps {
  onEmoji: (emoji: string) => void;
  onSticker: (sticker: StickerItem, picture: Blob) => void;
  /** The keyboard has nothing more to do here. */
  onLeave: () => void;
}

/** Offers emoji for the text, as many as the user likes, and stickers, which leave at once. */
export function EmojiButton({ onEmoji, onSticker, onLeave }: EmojiButtonProps) {
  const [opener, setOpener] = useState<'pointer' | 'key' | null>(null);
  const [tab, setTab] = useState<PickerTab>('emoji');
  return (
    <div className="emoji-button">
      <IconButton
        title="Смайлы и стикеры"
        icon="emoji"
        aria-expanded={opener !== null}
        // Who picks with the mouse goes on writing, and a phone keeps its keyboard.
        onMouseDown={(event) => event.preventDefault()}
        onClick={({ detail }) => setOpener(opener ? null : detail === 0 ? 'key' : 'pointer')}
      />
      {opener && (
        <StickerPicker
          tab={tab}
          takesFocus={opener === 'key'}
          onTab={setTab}
          onEmoji={onEmoji}
          onSticker={onSticker}
          onClose={() => setOpener(null)}
          onLeave={onLeave}
        />
      )}
    </div>
  );
}
