/*
 * Draws a decorative SVG that assistive technology skips: a tiled star pattern, a radial glow over
 * it, and a tilted group with a dotted orbit, a planet and a moon. The moon's resting place is the
 * right end of the orbit, x 480 + 150 = 630, and it tilts with the group about the planet's
 * centre. The `still` prop decides only whether the moon carries the class `svc-earn-moon`.
 */
import { useId } from 'react';
import './EarnOrbitArt.css';

/** A planet with a moon in a golden glow, right of where the banner's words stand. */
export function EarnOrbitArt({ still }: { still: boolean }) {
  // Every instance needs its own ids, since `url(#...)` finds the first match in the whole
  // document. The colons React may put into an id are taken out, so that it can stand plainly in
  // such a reference.
  const id = useId().replaceAll(':', '');
  const [glow, stars] = [`svc-glow-${id}`, `svc-stars-${id}`];
  return (
    <svg
      className="svc-earn-sky"
      viewBox="0 0 640 220"
      preserveAspectRatio="xMaxYMid slice"
      aria-hidden="true"
    >
      <defs>
        <radialGradient id={glow} cx="74%" cy="40%" r="60%">
          <stop offset="0" stopColor="var(--gold-light)" stopOpacity="0.3" />
          <stop offset="0.45" stopColor="var(--gold)" stopOpacity="0.1" />
          <stop offset="1" stopColor="var(--black)" stopOpacity="0" />
        </radialGradient>
        <pattern id={stars} width="38" height="38" patternUnits="userSpaceOnUse">
          <circle cx="6" cy="9" r="0.9" fill="var(--paper)" opacity="0.5" />
          <circle cx="27" cy="23" r="0.7" fill="var(--gold-light)" opacity="0.55" />
          <circle cx="17" cy="33" r="0.5" fill="var(--paper)" opacity="0.35" />
        </pattern>
      </defs>
      <rect className="svc-earn-stars" width="640" height="220" fill={`url(#${stars})`} />
      <rect width="640" height="220" fill={`url(#${glow})`} />
      <g transform="rotate(-18 480 96)">
        <ellipse
          cx="480"
          cy="96"
          rx="150"
          ry="40"
          fill="none"
          stroke="var(--gold)"
          strokeOpacity="0.6"
          strokeWidth="1.4"
          strokeDasharray="0 7"
          strokeLinecap="round"
        />
        <circle
          cx="480"
          cy="96"
          r="30"
          fill="var(--ink)"
          stroke="var(--gold-light)"
          strokeOpacity="0.7"
        />
        <circle cx="480" cy="96" r="19" fill="var(--gold)" opacity="0.18" />
        <circle
          className={still ? undefined : 'svc-earn-moon'}
          cx="630"
          cy="96"
          r="4.5"
          fill="var(--gold-light)"
        />
      </g>
    </svg>
  );
}
