import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useSession } from '../../chats/store';
import { Button } from '../../kit/Button';
import { copyText } from '../../kit/clipboard';
import { CloseButton } from '../../kit/IconButton';
import { ProblemReportButton } from '../../kit/ProblemReportButton';
import { showError, showToast } from '../../kit/toast';
import { callReportLines, callReportText, subscribeCallReport } from '../../media/peer/report';
import { sendChatMessage } from '../../messaging/sending/send';
import './CallReportPanel.css';

/** Every step of the last call, to look at and to send to whoever helps. */
export function CallReportPanel({ onClose }: { onClose?: () => void }) {
  const lines = useSyncExternalStore(subscribeCallReport, callReportLines);
  const account = useSession((session) => session.jid);
  const [isSending, setSending] = useState(false);
  const isVideo = lines.some(({ text }) => /видео|video/i.test(text));
  const endRef = useRef<HTMLLIElement>(null);
  useEffect(() => {
    if (lines.length > 0) endRef.current?.scrollIntoView({ block: 'nearest' });
  }, [lines]);

  async function keep(): Promise<void> {
    if (!account) return;
    setSending(true);
    try {
      await sendChatMessage(account, callReportText());
      showToast('Отчёт отправлен в Избранное');
    } catch (error) {
      showError(error);
    } finally {
      setSending(false);
    }
  }

  return (
    <section className="call-report" aria-label="Отчёт о звонке">
      <header>
        <b>Отчёт о звонке</b>
        {onClose && <CloseButton onClick={onClose} />}
      </header>
      {lines.length === 0 && <p>Пока пусто. Позвоните – тут появится каждый шаг соединения.</p>}
      <ol>
        {lines.map(({ t, level, text }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have nothing else, and only come last
          <li key={index} className={level} ref={index === lines.length - 1 ? endRef : undefined}>
            <time>{(t / 1000).toFixed(1)}s</time> {text}
          </li>
        ))}
      </ol>
      <footer>
        <Button onClick={() => void copyText(callReportText(), 'Отчёт скопирован')}>
          Скопировать
        </Button>
        {account && (
          <Button disabled={isSending} onClick={() => void keep()}>
            В Избранное
          </Button>
        )}
        <ProblemReportButton
          kind={isVideo ? 'video-call' : 'call'}
          title="Отчёт о звонке"
          getText={callReportText}
          withAppLog
        />
      </footer>
    </section>
  );
}
