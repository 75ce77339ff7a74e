import type { CSSProperties, ReactNode } from 'react';
import './icons.css';
import { FAN_GLYPH } from './fan-glyph';
import { ORBIT_GLYPHS, type OrbitIconName } from './orbit-glyphs';

const LINE_STYLES = {
  square: {
    strokeLinecap: 'square',
    strokeLinejoin: 'miter',
    strokeMiterlimit: 10,
    strokeWidth: 1.7,
  },
  round: { strokeLinecap: 'round', strokeLinejoin: 'round', strokeWidth: 1.6 },
} as const;

/** Consulted only for names that the orbit set lacks. */
const BASE_GLYPHS = { fan: FAN_GLYPH, 'more-radial': FAN_GLYPH };

const ORBIT: ReadonlyMap<string, ReactNode> = new Map(Object.entries(ORBIT_GLYPHS));
const BASE: ReadonlyMap<string, ReactNode> = new Map(Object.entries(BASE_GLYPHS));

export type IconName = OrbitIconName | keyof typeof BASE_GLYPHS;

interface IconProps {
  name: IconName;
  /** Width and height in pixels. */
  size?: number;
  strokeWidth?: number;
  /** Has no effect on the orbit set, which is always drawn square. */
  line?: keyof typeof LINE_STYLES;
  className?: string;
  style?: CSSProperties;
  /** Makes the icon an image with this label; without it assistive technology skips the icon. */
  title?: string;
}

/** Draws a pictogram by name, in the text colour with its accent in the look's gold. */
export function Icon({ name, size = 20, strokeWidth, line, className, style, title }: IconProps) {
  const orbitGlyph = ORBIT.get(name);
  const baseGlyph = BASE.get(name);
  const lineStyle = orbitGlyph ? 'square' : (line ?? (baseGlyph ? 'square' : 'round'));
  const attributes = LINE_STYLES[lineStyle];
  return (
    <svg
      {...attributes}
      strokeWidth={strokeWidth ?? attributes.strokeWidth}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      className={['ic', orbitGlyph && 'ic-orbit', className].filter(Boolean).join(' ')}
      style={style}
      role={title ? 'img' : 'presentation'}
      aria-label={title || undefined}
      aria-hidden={title ? undefined : true}
    >
      {orbitGlyph ?? baseGlyph}
    </svg>
  );
}
