/**
 * Draws two decorative SVG charts from plain numbers, both hidden from screen readers, so the page
 * has to give the same facts as text. The radius serves the ring, its dash length and the dot,
 * which keeps the three on one circle.
 */
const ORBIT_RADIUS = 34;
const ORBIT_LENGTH = 2 * Math.PI * ORBIT_RADIUS;

/** The days' earnings as a line that fills its box. */
export function PartnerSparkline({ values }: { values: readonly number[] }) {
  // The floor of 1 avoids dividing by zero when the days are all zero or there are none.
  const max = Math.max(1, ...values);
  const step = 100 / Math.max(1, values.length - 1);
  // Zero lies at 38 and the highest day at 4, which leaves room for the stroke.
  const points = values.map(
    (value, index) => `${(index * step).toFixed(2)},${(38 - (value / max) * 34).toFixed(2)}`,
  );
  return (
    <svg
      className="partner-sparkline"
      viewBox="0 0 100 40"
      preserveAspectRatio="none"
      aria-hidden="true"
    >
      <polyline
        points={points.join(' ')}
        fill="none"
        stroke="currentColor"
        strokeWidth="1.4"
        vectorEffect="non-scaling-stroke"
      />
    </svg>
  );
}

/** A ring that fills clockwise from its top. */
export function RankOrbit({ percent }: { percent: number }) {
  // A quarter turn back starts at the top: 25 % gives angle 0, the rightmost point.
  const angle = (percent / 100) * 2 * Math.PI - Math.PI / 2;
  return (
    <svg className="partner-orbit" viewBox="0 0 80 80" aria-hidden="true">
      <circle cx="40" cy="40" r={ORBIT_RADIUS} />
      <circle
        className="filled"
        cx="40"
        cy="40"
        r={ORBIT_RADIUS}
        strokeDasharray={`${(percent / 100) * ORBIT_LENGTH} ${ORBIT_LENGTH}`}
        transform="rotate(-90 40 40)"
      />
      <circle
        className="dot"
        cx={40 + ORBIT_RADIUS * Math.cos(angle)}
        cy={40 + ORBIT_RADIUS * Math.sin(angle)}
        r="3.5"
      />
    </svg>
  );
}
