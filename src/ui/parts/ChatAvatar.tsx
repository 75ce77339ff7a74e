import type { BareJid } from '../../common/jid';
import { PlanetAvatar } from '../../visuals/avatar';
import { Icon } from '../../visuals/icons';
import './ChatAvatar.css';

interface ChatAvatarProps {
  jid: BareJid;
  name: string;
  /** The chat with oneself shows a star instead of a planet. */
  isSaved: boolean;
  /** Width and height in pixels. */
  size: number;
}

/** The picture that stands for a chat everywhere. */
export function ChatAvatar({ jid, name, isSaved, size }: ChatAvatarProps) {
  return isSaved ? (
    <span className="chat-avatar-saved" style={{ width: size, height: size }}>
      <Icon name="star" size={20} />
    </span>
  ) : (
    <PlanetAvatar name={name} jid={jid} size={size} />
  );
}
