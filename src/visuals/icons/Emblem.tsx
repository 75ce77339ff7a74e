/*
 * Draws one of three larger navigation pictograms as an inline SVG. The name picks a fragment from
 * a fixed table, and the svg element around it sets the line style, which the shapes inherit
 * unless they set their own. Outlines and tints use currentColor and so follow the surrounding
 * text colour, while accents are marked by class for the stylesheet.
 */
import './icons.css';

/**
 * In viewBox units, so it scales with the emblem: 1.1 at size 24 comes to 2.2 pixels at size 48.
 */
const RING_WIDTH = 1.1;

/** The drawings of the same names made solid, for the navigation. */
const EMBLEM_GLYPHS = {
  chat: (
    <>
      <path d="M4.6 5H19.4V15.8H10L6.4 19.4V15.8H4.6Z" fill="currentColor" fillOpacity="0.16" />
      <path d="M8.2 8.6H15.8M8.2 11.8H12.6" />
      <path
        className="ic-acc-s"
        strokeWidth={RING_WIDTH}
        strokeLinecap="butt"
        d="M3.75 11A11.2 4.2 -20 1 0 20.3 5.9"
      />
      <circle className="ic-acc" cx="20.9" cy="2.9" r="1.9" />
    </>
  ),
  room: (
    <>
      <path
        d="M7.6 11.6L3.8 15.4V19.2L7.6 16.6M16.4 11.6L20.2 15.4V19.2L16.4 16.6"
        fill="currentColor"
        fillOpacity="0.1"
      />
      <path
        d="M12 2.9C15 5.4 16.4 8.2 16.4 11.4V16.6H7.6V11.4C7.6 8.2 9 5.4 12 2.9Z"
        fill="currentColor"
        fillOpacity="0.18"
      />
      <circle className="ic-acc" cx="12" cy="10.4" r="2" />
      <path className="ic-acc" d="M9.4 18.6H14.6L12 22.8Z" />
    </>
  ),
  services: (
    <>
      <path d="M3.6 3.6H10.2V10.2H3.6Z" fill="currentColor" fillOpacity="0.3" />
      <path
        d="M13.8 3.6H20.4V10.2H13.8ZM3.6 13.8H10.2V20.4H3.6Z"
        fill="currentColor"
        fillOpacity="0.12"
      />
      <circle className="ic-acc" cx="17.2" cy="17.2" r="2.7" />
      <ellipse
        className="ic-acc-s"
        strokeWidth={RING_WIDTH}
        cx="17.2"
        cy="17.2"
        rx="5.2"
        ry="1.6"
        transform="rotate(-25 17.2 17.2)"
      />
    </>
  ),
};

interface EmblemProps {
  /**
   * Derived from the table, so a drawing added there becomes a valid name and a name without one
   * fails to compile.
   */
  name: keyof typeof EMBLEM_GLYPHS;
  size?: number;
  className?: string;
}

/** A larger, partly filled pictogram of the navigation. */
export function Emblem({ name, size = 24, className }: EmblemProps) {
  // Hidden from assistive technology and without a title, so the meaning has to come from text or
  // a label around it.
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.7}
      strokeLinecap="square"
      strokeMiterlimit={10}
      className={className ? `ic ic-orbit ${className}` : 'ic ic-orbit'}
      role="presentation"
      aria-hidden
    >
      {EMBLEM_GLYPHS[name]}
    </svg>
  );
}
