import type { ChatMessage } from '../../chats/types';
import { MOST_MOVING_DOTS } from '../../messaging/stickers/prepare-sticker';
import { motionReduced } from '../../visuals/motion';
import { canDrawFilm } from '../parts/shown-types';
import { Picture } from './Picture';

interface StickerProps {
  src: string;
  message: Pick<ChatMessage, 'mime' | 'fileName' | 'mediaUrl'>;
  onUnreadable: () => void;
}

export function Sticker({ src, message, onUnreadable }: StickerProps) {
  return isFilm(message) ? (
    <video
      src={src}
      aria-label="sticker"
      autoPlay={!motionReduced()}
      loop
      muted
      playsInline
      onLoadedMetadata={({ currentTarget: film }) => {
        if (!canDrawFilm(film, MOST_MOVING_DOTS)) onUnreadable();
      }}
      onError={onUnreadable}
    />
  ) : (
    <Picture src={src} alt="sticker" mostDots={MOST_MOVING_DOTS} onUnreadable={onUnreadable} />
  );
}

function isFilm({ mime = '', fileName = '', mediaUrl = '' }: StickerProps['message']): boolean {
  return (
    mime.startsWith('video/') || /\.webm$/i.test(fileName) || /\.webm(?:$|[?#])/i.test(mediaUrl)
  );
}
