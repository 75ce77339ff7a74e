import { useEffect, useRef, useState } from 'react';
import type { BareJid } from '../../common/jid';
import { CloseButton, IconButton } from '../../kit/IconButton';
import { type SendProgressEntry, useSendProgress } from '../../messaging/sending/send-progress';
import './SendErrorBar.css';

const BADGES = { ok: 'OK', err: 'ERR', warn: 'WARN', info: 'INFO' } as const;

interface SendErrorBarProps {
  peerJid: BareJid;
  onRetry?: (lastMessageId: string) => void;
}

/** Says that the chat's last message wasn't sent, and why. */
export function SendErrorBar({ peerJid, onRetry }: SendErrorBarProps) {
  const entry = useSendProgress(({ byChat }) => byChat[peerJid]);
  return entry?.stage === 'error' ? (
    <SendError entry={entry} peerJid={peerJid} onRetry={onRetry} />
  ) : null;
}

function SendError({ entry, peerJid, onRetry }: SendErrorBarProps & { entry: SendProgressEntry }) {
  const { title, detail, progress, logs, lastMessageId = '' } = entry;
  const [isLogOpen, setLogOpen] = useState(false);
  return (
    <div className="send-error" role="alert">
      <OrbitPicture title={`Орбита: ${title}`} />
      <p title={detail}>
        <b>{title}</b>
        <span>{detail}</span>
      </p>
      {logs.length > 0 && (
        <IconButton
          icon="notes"
          size="small"
          title={isLogOpen ? 'Скрыть технические логи' : 'Показать логи отправки'}
          aria-label={isLogOpen ? 'Скрыть логи' : 'Показать логи'}
          aria-expanded={isLogOpen}
          onClick={() => setLogOpen(!isLogOpen)}
        >
          {logs.length}
        </IconButton>
      )}
      {onRetry && (
        <IconButton
          icon="refresh"
          size="small"
          title="Отправить снова"
          onClick={() => onRetry(lastMessageId)}
        />
      )}
      <CloseButton
        aria-label="Закрыть статус отправки"
        onClick={() => useSendProgress.getState().clear(peerJid)}
      />
      {progress !== undefined && (
        <div className="send-error-progress">
          <div style={{ width: `${Math.min(100, Math.max(0, progress))}%` }} />
        </div>
      )}
      {isLogOpen && <SendLog logs={logs} chat={peerJid} />}
    </div>
  );
}

function SendLog({ logs, chat }: { logs: SendProgressEntry['logs']; chat: BareJid }) {
  const linesRef = useRef<HTMLOListElement>(null);
  const { length } = logs;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new line is scrolled to
  useEffect(() => {
    linesRef.current?.scrollTo({ top: linesRef.current.scrollHeight });
  }, [length]);
  return (
    <div className="send-error-log">
      <h3>Технические логи отправки (XMPP + OMEMO)</h3>
      <small>{chat}</small>
      <ol ref={linesRef}>
        {logs.map(({ id, time, kind, text }) => (
          <li key={id} className={kind}>
            <time>{time}</time> <b>{BADGES[kind]}</b> {text}
          </li>
        ))}
      </ol>
    </div>
  );
}

/** A satellite on its way around a core. */
function OrbitPicture({ title }: { title: string }) {
  return (
    <svg className="send-error-orbit" viewBox="0 0 40 28" width={40} height={28} role="img">
      <title>{title}</title>
      <g transform="rotate(-14 20 14)">
        <ellipse cx="20" cy="14" rx="17" ry="7.5" />
        <circle className="core" cx="20" cy="14" r="3" />
        <g className="satellite">
          <path d="M-2 -1.6H2V1.6H-2ZM-2 0H-5.4M2 0H5.4M0 -1.6V-4" />
        </g>
      </g>
    </svg>
  );
}
