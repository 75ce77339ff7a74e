import './avatar.css';
import { planetLevel } from './planet-levels';
import { planetPictures } from './planet-pictures';

interface PlanetBadgeProps {
  level?: number;
  /** Width and height in pixels. */
  size?: number;
  letter?: string;
  title?: string;
}

// A letter with its marks, or a whole emoji. An Intl.Segmenter is far slower in a long list.
const FIRST_CHARACTER = /^(?:\p{RI}{2}|.[\p{M}\p{EMod}]*(?:\u{200d}.[\p{M}\p{EMod}]*)*)/su;

/** The planet of a level, with the first letter of a name on it. */
export function PlanetBadge({ level, size = 40, letter, title }: PlanetBadgeProps) {
  const planet = planetLevel(level);
  return (
    <svg
      className="planet-avatar"
      width={size}
      height={size}
      viewBox="0 0 100 100"
      role="img"
      aria-label={title || `${planet.nameRu}, уровень ${planet.level}`}
    >
      {planetPictures(planet).map(({ url, className, opacity }) => (
        <image
          key={url}
          href={url}
          className={className}
          opacity={opacity}
          width="100"
          height="100"
        />
      ))}
      {letter && (
        <text className="planet-letter" x="50" y="50">
          {FIRST_CHARACTER.exec(letter)?.[0].toUpperCase()}
        </text>
      )}
    </svg>
  );
}
