import { useState } from 'react';
import { REPORT_URL } from '../platform/build';
import { Button } from './Button';
import { type ProblemReportKind, sendProblemReport } from './problem-report';
import './ProblemReportButton.css';

interface ProblemReportButtonProps {
  kind: ProblemReportKind;
  title: string;
  /** Called when the button is pressed, so the report holds the latest state. */
  getText: () => string;
  extra?: Record<string, unknown>;
  withAppLog?: boolean;
}

type Sending =
  { at: 'idle' } | { at: 'sending' } | { at: 'sent' } | { at: 'failed'; error: string };

/** Isn't there in a build that names no receiver. */
export function ProblemReportButton(props: ProblemReportButtonProps) {
  return REPORT_URL ? <ReportButton {...props} /> : null;
}

function ReportButton(props: ProblemReportButtonProps) {
  const { kind, title, getText, extra, withAppLog } = props;
  const [sending, setSending] = useState<Sending>({ at: 'idle' });

  async function send() {
    setSending({ at: 'sending' });
    try {
      const result = await sendProblemReport({ kind, title, text: getText(), extra, withAppLog });
      setSending(result.ok ? { at: 'sent' } : { at: 'failed', error: result.error });
    } catch {
      setSending({ at: 'failed', error: '' });
    }
  }

  if (sending.at === 'sent') return <span className="devs-thanks">Спасибо Вам 🪐</span>;
  const isSending = sending.at === 'sending';
  return (
    <>
      <Button disabled={isSending} onClick={send}>
        {isSending ? 'Отправляю…' : 'Отправить разработчикам'}
      </Button>
      {sending.at === 'failed' && (
        <span className="devs-failed" role="status">
          {sending.error || 'Не отправилось'}
        </span>
      )}
    </>
  );
}
