import './AssistantRobot.css';

/** The assistant as a small robot; it hops while it speaks. */
export function AssistantRobot({ speaking }: { speaking: boolean }) {
  return (
    <svg className={speaking ? 'robot speaking' : 'robot'} viewBox="0 0 80 80" aria-hidden>
      <ellipse cx="40" cy="75" rx="14" ry="2" opacity="0.12" />
      <path className="robot-line" d="M8 58 A36 36 0 1 1 76 40" strokeWidth="1.2" opacity="0.45" />
      <g className="robot-body">
        <path className="robot-line" d="M40 17V11" strokeWidth="2.5" />
        <circle className="robot-antenna" cx="40" cy="8" r="3.5" />
        <path className="robot-line" d="M11 37V48M69 37V48" strokeWidth="3" />
        <path className="robot-line" d="M28 65L25 70M52 65L55 70" strokeWidth="2.5" />
        <rect className="robot-shell" x="15" y="24" width="50" height="39" rx="17" />
        <rect x="21" y="30" width="38" height="25" rx="11" fill="#000" />
        <rect className="robot-eye" x="28" y="36" width="5" height="10" rx="2.5" />
        <rect className="robot-eye" x="47" y="36" width="5" height="10" rx="2.5" />
        <path className="robot-line" d="M36 47Q40 51 44 47" strokeWidth="1.8" />
      </g>
    </svg>
  );
}
