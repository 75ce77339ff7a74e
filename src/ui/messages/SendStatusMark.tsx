import { SEND_STATUS_LABELS, type SendStatus } from './send-status';
import './SendStatusMark.css';

interface SendStatusMarkProps {
  state: SendStatus;
  /** Why the message was not sent. */
  error?: string;
  onRetry?: () => void;
}

/** The small sign behind an own message's time. A failed one sends the message again. */
export function SendStatusMark({ state, error, onRetry }: SendStatusMarkProps) {
  const glyph = (
    <svg viewBox="0 0 14 14" width={14} height={14} aria-hidden>
      {GLYPHS[state]}
    </svg>
  );
  const className = `send-mark ${state}`;
  const reason = state === 'failed' && error?.replace(/[.\s]+$/, '');
  const label = SEND_STATUS_LABELS[state] + (reason ? `: ${reason}` : '');
  return state === 'failed' && onRetry ? (
    <button
      type="button"
      className={className}
      title={`${label}. Нажмите – отправим снова`}
      aria-label={`${label}. Отправить снова`}
      onClick={onRetry}
    >
      {glyph}
    </button>
  ) : (
    <span className={className} role="img" title={label} aria-label={label}>
      {glyph}
    </span>
  );
}

const waitingOrbit = (
  <>
    <circle className="send-mark-dashes" cx="7" cy="7" r="5" />
    <circle className="send-mark-satellite" cx="7" cy="2" r="1.1" />
  </>
);

const GLYPHS = {
  encrypting: (
    <>
      <circle className="send-mark-orbit" cx="7" cy="7" r="5" pathLength="1" />
      <circle className="send-mark-satellite" cx="7" cy="2" r="1.4" />
      <circle className="send-mark-dot" cx="7" cy="7" r="1.2" />
    </>
  ),
  waiting: waitingOrbit,
  held: waitingOrbit,
  retrying: waitingOrbit,
  server: <path d="M2.6 7.6L5.6 10.6L11.6 3.8" />,
  read: <path d="M0.8 7.6L3.8 10.6L9.6 3.8M6.6 9.9L7.3 10.6L13.2 3.8" />,
  failed: (
    <>
      <path d="M10.6 3.6A5 5 0 1 0 10.6 10.4" />
      <circle className="send-mark-dot" cx="12.6" cy="7" r="1.2" />
    </>
  ),
} satisfies Record<SendStatus, React.ReactNode>;
