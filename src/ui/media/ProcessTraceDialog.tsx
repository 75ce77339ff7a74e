import { useEffect, useState, useSyncExternalStore } from 'react';
import { CopyButton } from '../../kit/CopyButton';
import { CloseButton } from '../../kit/IconButton';
import { ModalCard } from '../../kit/ModalCard';
import { ProblemReportButton } from '../../kit/ProblemReportButton';
import {
  getProcess,
  type ProcessEntry,
  processReportText,
  STEP_MARKS,
  subscribeProcessJournal,
} from '../../platform/process-journal';
import './ProcessTraceDialog.css';

const TITLE = 'Процесс расшифровки';
const TICK_MS = 1000;
const SHOWN_ID_LENGTH = 12;

/** How a file or a message was opened, step by step, also while that goes on. */
export function ProcessTraceDialog({ traceId, onClose }: { traceId: string; onClose: () => void }) {
  const entry = useSyncExternalStore(subscribeProcessJournal, () => getProcess(traceId));
  return (
    <ModalCard label={TITLE} className="trace" onClose={onClose}>
      <header>
        <h2>{entry?.title ?? TITLE}</h2>
        <CloseButton onClick={onClose} />
      </header>
      {entry ? (
        <Trace entry={entry} />
      ) : (
        <p>Запись не сохранилась. Диагностика новых сообщений хранится семь дней.</p>
      )}
    </ModalCard>
  );
}

function Trace({ entry }: { entry: ProcessEntry }) {
  const { id, title, startedAt, steps, finishedAt, ok } = entry;
  const now = useNow(finishedAt === undefined);
  const secondsAt = (at: number) => `${((at - startedAt) / 1000).toFixed(1)}с`;

  return (
    <>
      <ol>
        {steps.map(({ at, kind, text, detail }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: steps are only ever added at the end
          <li key={index} className={kind}>
            <span>{STEP_MARKS[kind]}</span>
            <time>+{secondsAt(at)}</time>
            <div>
              {text}
              {detail && <em>{detail}</em>}
            </div>
          </li>
        ))}
      </ol>
      <p role="status">
        {finishedAt === undefined
          ? `Ещё идёт, прошло ${secondsAt(Math.max(now, startedAt))}`
          : `${ok ? 'Готово' : 'Не получилось'} за ${secondsAt(finishedAt)}`}
      </p>
      <div className="modal-actions">
        <ProblemReportButton
          kind={id.startsWith('media:') ? 'media' : 'omemo'}
          title={title}
          getText={() => processReportText(id)}
          extra={{ traceId: id.slice(0, SHOWN_ID_LENGTH) }}
          withAppLog
        />
        <CopyButton
          name="Скопировать"
          doneName="Скопировано"
          getText={() => processReportText(id)}
        />
      </div>
    </>
  );
}

function useNow(isRunning: boolean): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(() => setNow(Date.now()), TICK_MS);
    return () => clearInterval(timer);
  }, [isRunning]);
  return now;
}
