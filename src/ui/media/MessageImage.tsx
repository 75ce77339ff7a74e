import { Picture } from './Picture';

interface MessageImageProps {
  src: string;
  name?: string;
  onOpen: () => void;
  onSize: (width: number, height: number) => void;
  /** The file is no picture that can be shown here. */
  onUnreadable: () => void;
}

/** A picture in the conversation; a press opens it in full. */
export function MessageImage({ src, name, onOpen, onSize, onUnreadable }: MessageImageProps) {
  return (
    <button type="button" className="msg-image" onClick={onOpen}>
      <Picture src={src} alt={name || 'Фото'} onSize={onSize} onUnreadable={onUnreadable} />
    </button>
  );
}
