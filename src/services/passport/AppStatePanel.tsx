/*
 * Shows the state of the application under one heading and offers the steps that fit it:
 * reconnect, check the connection, update, read the journal or send a report. Nearly everything
 * shown comes from the shared status store; only the open journal and the last check results are
 * local, so they go when the panel is unmounted. Buttons act on the stores or call the update and
 * connection functions, and the panel redraws from what these change. The report reads the status
 * and journal when its text is asked for, but takes the check results from the current render.
 */
import { useState } from 'react';
import { Button } from '../../kit/Button';
import { HelpPopover } from '../../kit/HelpPopover';
import { ProblemReportButton } from '../../kit/ProblemReportButton';
import { postponeBackupGate, useBackupGate } from '../../omemo/backup-gate';
import { detectPlatform } from '../../platform/detect';
import { errorText } from '../../platform/failure';
import { kickReconnect } from '../../session/connection';
import { formatStatusTime, type StatusJournal } from '../../session/status/journal';
import { StatusPlanet } from '../../session/status/StatusPlanet';
import { currentStatusView, useAppStatus, useStatusView } from '../../session/status/store';
import { UpdateProgress } from '../../session/status/UpdateProgress';
import {
  cancelUpdateCountdown,
  installUpdateNow,
  startUpdateDownload,
  useUpdateCountdownHost,
} from '../../session/status/updates';
import {
  STATUS_LABELS,
  showsUpdate,
  statusExplanation,
  statusReportText,
  type UpdateView,
  updateFailureText,
} from '../../session/status/view';
import { CheckResults } from '../self-check/CheckResults';
import { isTrouble, type SelfCheckItem, selfCheckText, troublesFirst } from '../self-check/report';
import { runSelfCheck } from '../self-check/self-check';
import './AppStatePanel.css';

/**
 * This text points to the list under the buttons and promises the troubles at its top, so it
 * depends on the results passing through `troublesFirst`.
 */
const TROUBLE = 'Проверка нашла, что мешает. Это написано ниже, над остальным.';
const NO_ACCOUNT = 'Без аккаунта связь с сервером не нужна, сервисы открываются и так.';

/** Whether the application is all right, why it is not, and what can be done about it. */
export function AppStatePanel() {
  const view = useStatusView();
  // A connection that is `idle` is taken for a guest's. It changes the explanation only while the
  // state is `ok`.
  const isGuest = useAppStatus(({ conn }) => conn === 'idle');
  const failure = useAppStatus(({ update, readyVer }) => updateFailureText(update, readyVer));
  // Counts only a question that exists and was put off. With no gate the optional chain gives
  // undefined, and the button stays away.
  const hasKeyQuestion = useBackupGate(({ gate }) => gate?.isPostponed === true);
  const [isJournalOpen, setJournalOpen] = useState(false);
  const { isChecking, results, check } = useConnectionCheck();
  useUpdateCountdownHost();

  const { state } = view;
  // Findings change the title only while the state is `ok`, since the other states already name a
  // problem of their own. The results last until the next successful check, so an earlier finding
  // goes on overriding "ok" after the connection has recovered. Before the first check there are
  // no results and no trouble.
  const hasTrouble = state === 'ok' && (results?.some(isTrouble) ?? false);
  const update = showsUpdate(view) ? view.update : null;
  // The order matters: a guest whose check found trouble must read about the trouble, not that no
  // connection is needed.
  function explain(): string {
    if (hasTrouble) return TROUBLE;
    return isGuest && state === 'ok' ? NO_ACCOUNT : statusExplanation(view);
  }
  const version = state === 'update' && update?.version ? ` · ${update.version}` : '';
  return (
    <section className="app-state" aria-label="Состояние приложения">
      <header>
        <StatusPlanet state={state} size={44} />
        <b className="app-state-title">
          {hasTrouble ? 'Не всё в порядке' : STATUS_LABELS[state]}
          {version}
        </b>
        <HelpPopover title="Почему так">{explain()}</HelpPopover>
      </header>
      {failure && <p className="app-state-failure">{failure}</p>}
      {state === 'human' && <p>{view.human}</p>}
      {hasKeyQuestion && (
        <div className="app-state-update">
          <Button kind="primary" onClick={() => postponeBackupGate(false)}>
            Что делать
          </Button>
        </div>
      )}
      <UpdateActions update={update} />
      <div className="app-state-tools">
        {(state === 'offline' || state === 'connecting') && (
          <Button kind="primary" icon="refresh" onClick={retryConnection}>
            Повторить подключение
          </Button>
        )}
        <Button icon="wrench" disabled={isChecking} onClick={check}>
          {isChecking ? 'Проверяем связь…' : 'Проверить связь'}
        </Button>
        <Button
          icon="notes"
          aria-expanded={isJournalOpen}
          onClick={() => setJournalOpen(!isJournalOpen)}
        >
          {isJournalOpen ? 'Скрыть журнал' : 'Журнал событий'}
        </Button>
        <ProblemReportButton
          kind="app"
          title="Паспорт: состояние приложения"
          withAppLog
          getText={() =>
            statusReportText(
              currentStatusView(),
              useAppStatus.getState().journal,
              results && selfCheckText(results),
            )
          }
        />
      </div>
      {results && <CheckResults results={troublesFirst(results)} />}
      {isJournalOpen && <Journal />}
    </section>
  );
}

/**
 * Chooses between progress, download, hold-back and install. With phase `ready` and a countdown of
 * 4 only the hold-back button appears; once the countdown is null, the install button takes its
 * place. With no update but a running countdown, the hold-back button stands alone.
 */
function UpdateActions({ update }: { update: UpdateView | null }) {
  const countdown = useAppStatus((status) => status.countdown);
  const isAndroid = detectPlatform() === 'android';
  const phase = update?.phase;
  // The countdown goes on when the network is lost, and so must the button that holds it back.
  if (!phase && countdown === null) return null;
  return (
    <div className="app-state-update">
      {phase === 'downloading' && <UpdateProgress percent={update?.percent} />}
      {phase === 'available' && (
        <Button kind="primary" icon="download" onClick={startUpdateDownload}>
          Обновить
        </Button>
      )}
      {countdown !== null && (
        <Button kind="primary" onClick={cancelUpdateCountdown}>
          {isAndroid ? 'Установка' : 'Перезапуск'} через {countdown} · Погодите
        </Button>
      )}
      {phase === 'ready' && countdown === null && (
        <Button kind="primary" icon="download" onClick={installUpdateNow}>
          {isAndroid ? 'Установить' : 'Перезапустить'}
        </Button>
      )}
    </div>
  );
}

/**
 * Lists the newest event first. `toReversed` makes a copy, which matters because the array belongs
 * to the store. A repeated event is one row with its count, such as "×2"; a count of 1 is not
 * written out.
 */
function Journal() {
  const journal: StatusJournal = useAppStatus((status) => status.journal);
  if (journal.length === 0) return <p className="app-state-empty">Событий пока нет</p>;
  return (
    <ul className="app-state-journal" aria-label="Журнал событий">
      {journal.toReversed().map(({ at, text, count }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a list without state or identity
        <li key={index}>
          <time dateTime={new Date(at).toISOString()}>{formatStatusTime(at)}</time>
          {text}
          {count > 1 && ` ×${count}`}
        </li>
      ))}
    </ul>
  );
}

/**
 * Holds the running flag and the last results. `results` stays undefined until a check succeeds,
 * and a check that fails leaves the earlier list in place.
 */
function useConnectionCheck() {
  const [isChecking, setChecking] = useState(false);
  const [results, setResults] = useState<readonly SelfCheckItem[]>();

  // A rejected self-check is caught here and written to the journal. The click handler does not
  // wait for the returned promise, so nobody else would report the failure.
  async function check() {
    const { note } = useAppStatus.getState();
    setChecking(true);
    try {
      const items = await runSelfCheck();
      setResults(items);
      const count = (level: SelfCheckItem['level']) =>
        items.filter((item) => item.level === level).length;
      // One bad item and two warnings are noted as "плохо 1, внимание 2". The line "всё в порядке"
      // needs both counts to be zero.
      const [bad, warn] = [count('bad'), count('warn')];
      const isFine = bad + warn === 0;
      note('check', `Проверка: ${isFine ? 'всё в порядке' : `плохо ${bad}, внимание ${warn}`}`);
    } catch (error) {
      note('check', `Проверка не прошла: ${errorText(error)}`);
    } finally {
      // Runs after success and failure alike; otherwise a failed check would leave the button
      // disabled.
      setChecking(false);
    }
  }

  return { isChecking, results, check };
}

/**
 * Notes the press before it starts the reconnect, so the journal shows the cause ahead of whatever
 * the attempt adds.
 */
function retryConnection() {
  useAppStatus.getState().note('net', 'Повтор подключения по нажатию');
  kickReconnect('retry');
}
