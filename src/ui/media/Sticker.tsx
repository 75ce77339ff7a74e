import type { ChatMessage } from '../../chats/types';
import { motionReduced } from '../../visuals/motion';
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
      onError={onUnreadable}
    />
  ) : (
    <Picture src={src} alt="sticker" onUnreadable={onUnreadable} />
  );
}

function isFilm({ mime = '', fileName = '', mediaUrl = '' }: StickerProps['message']): boolean {
  return (
    mime.startsWith('video/') || /\.webm$/i.test(fileName) || /\.webm(?:$|[?#])/i.test(mediaUrl)
  );
}
