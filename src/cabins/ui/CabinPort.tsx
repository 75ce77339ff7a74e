import type { CSSProperties } from 'react';
import './CabinPort.css';

const MOST_LIGHTS = 6;

/** The window of a cabin, with a light for each who talks there. */
export function CabinPort({ count }: { count: number }) {
  const shown = Math.min(MOST_LIGHTS, count);
  return (
    <span
      className={count > 0 ? 'cabin-port live' : 'cabin-port'}
      style={{ '--count': shown } as CSSProperties}
      aria-hidden
    >
      {Array.from({ length: shown }, (_, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a light is its place
        <i key={index} style={{ '--index': index } as CSSProperties} />
      ))}
    </span>
  );
}
