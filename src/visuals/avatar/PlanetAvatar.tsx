import './avatar.css';
import { useStoredLevel } from './contact-levels';
import { PlanetBadge } from './PlanetBadge';

interface PlanetAvatarProps {
  name?: string;
  jid?: string;
  /** Width and height in pixels; left out, the stylesheet decides. */
  size?: number;
  /** Wins over the level stored for the contact. */
  level?: number;
}

const TONES = 6;

/** The avatar of a person or room: a planet with the first letter of the name. */
export function PlanetAvatar({ name, jid, size, level }: PlanetAvatarProps) {
  const storedLevel = useStoredLevel(jid);
  return (
    <div
      className={`avatar avatar-planet tone-${avatarToneIndex(jid || name)}`}
      style={size ? { width: size, height: size, fontSize: Math.round(size * 0.4) } : undefined}
      aria-hidden
    >
      <PlanetBadge
        level={level ?? storedLevel}
        size={size ?? 48}
        letter={(name || jid || '').trim() || '?'}
      />
    </div>
  );
}

/** One of six tones, the same on every device. */
export function avatarToneIndex(text = ''): number {
  let hash = 0;
  for (const character of text) hash = (Math.imul(hash, 31) + character.charCodeAt(0)) >>> 0;
  return hash % TONES;
}
