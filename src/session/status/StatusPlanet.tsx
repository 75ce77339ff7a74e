import type { StatusState } from './view';
import './StatusPlanet.css';

const TILT = 'rotate(-24 12 12)';

/** What stands beside the planet when there is something to know. */
const SIGNS: Partial<Record<StatusState, string>> = {
  human: 'M18.6 2.6V6.2M18.6 8.6V8.8',
  update: 'M18.6 2.6V8M16.2 5.8L18.6 8.2L21 5.8',
};

/** The state of connection and updates as a small planet: at rest, circled, dark or with a sign. */
export function StatusPlanet({ state, size = 26 }: { state: StatusState; size?: number }) {
  const sign = SIGNS[state];
  return (
    <svg
      className={`status-planet ${state}`}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      aria-hidden="true"
    >
      <path className="status-planet-ring" d="M1.8 12A10.2 3.5 0 0 1 22.2 12" transform={TILT} />
      <circle className="status-planet-ball" cx="12" cy="12" r="5.7" />
      <path className="status-planet-ring" d="M1.8 12A10.2 3.5 0 0 0 22.2 12" transform={TILT} />
      {state === 'connecting' && (
        <g transform={TILT}>
          <circle className="status-planet-moon" r="1.7" />
        </g>
      )}
      {state === 'offline' && <path className="status-planet-cut" d="M4.4 19.6L19.6 4.4" />}
      {sign && (
        <>
          <circle className="status-planet-sign" cx="18.6" cy="5.6" r="5" />
          <path className="status-planet-mark" d={sign} />
        </>
      )}
    </svg>
  );
}
