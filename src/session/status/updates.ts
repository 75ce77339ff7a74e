import { useEffect } from 'react';
import { getBridge } from '../../bridge/bridge';
import type { UpdateState } from '../../common/bridge';
import { showToast } from '../../kit/toast';
import { currentCall } from '../../platform/current-call';
import { appLog } from '../../platform/log';
import { currentStatusView, useAppStatus } from './store';
import { applyWebUpdate } from './web-updates';

const COUNTDOWN_S = 5;

let isDownloadRequested = false;
let isDownloading = false;
let countdownViews = 0;
let countdownTimer: ReturnType<typeof setInterval> | undefined;

/** The "Обновить" button. What it downloads installs itself after a countdown. */
export async function startUpdateDownload(): Promise<void> {
  if (currentStatusView().update?.web) {
    if (!isHeldUpByCall()) applyWebUpdate();
    return;
  }
  const { updateDownload } = getBridge();
  if (!updateDownload || isDownloading) return;
  isDownloading = true;
  isDownloadRequested = true;
  try {
    const result = await updateDownload();
    if (!result.ok) throw new Error(result.error);
  } catch (error) {
    isDownloadRequested = false;
    appLog.warn('app', 'update download failed', error);
  } finally {
    isDownloading = false;
  }
}

/** The buttons for a downloaded version. */
export async function installUpdateNow(): Promise<void> {
  cancelUpdateCountdown();
  if (isHeldUpByCall()) return;
  try {
    const result = await getBridge().updateInstall?.();
    if (!result || result.ok) return;
    appLog.warn('app', 'update install refused', result.error);
    // What the updater itself calls an error stands on the screen already.
    if (useAppStatus.getState().update.status !== 'error') {
      showToast(result.error, { topic: 'update' });
    }
  } catch (error) {
    appLog.warn('app', 'update install failed', error);
  }
}

/** The status panel's button to wait. */
export function cancelUpdateCountdown(): void {
  clearInterval(countdownTimer);
  countdownTimer = undefined;
  useAppStatus.getState().setCountdown(null);
}

/** For every view that shows the countdown: nothing restarts without somebody seeing it come. */
export function useUpdateCountdownHost(): void {
  useEffect(() => {
    countdownViews += 1;
    return () => {
      countdownViews -= 1;
      if (countdownViews === 0) cancelUpdateCountdown();
    };
  }, []);
}

/** Follows the host's updater until the returned function is called. */
export function watchHostUpdates(): () => void {
  const { updateGetState, onUpdateState } = getBridge();
  // The answer to the question may arrive after newer news.
  let isAnswerWanted = true;
  const unsubscribe = onUpdateState?.((update) => {
    isAnswerWanted = false;
    applyUpdateState(update);
  });
  updateGetState?.().then(
    (update) => {
      useAppStatus.setState({ hasUpdater: true });
      if (!isAnswerWanted) return;
      applyUpdateState(update);
      // At the start that can only be an installation that came to nothing.
      if (update.status === 'error') showToast(update.message, { topic: 'update' });
    },
    // The host has no updater: this copy isn't one that could be replaced, or nobody publishes.
    () => appLog.info('app', 'no updates for this copy'),
  );
  return () => {
    isAnswerWanted = false;
    unsubscribe?.();
    cancelUpdateCountdown();
  };
}

function isHeldUpByCall(): boolean {
  // No restart may end a call.
  const isHeldUp = currentCall.isPresent();
  if (isHeldUp) showToast('Идёт звонок. Обновление подождёт.', { topic: 'update' });
  return isHeldUp;
}

function applyUpdateState(update: UpdateState): void {
  useAppStatus.getState().setUpdate(update);
  if (update.status === 'error') isDownloadRequested = false;
  if (update.status !== 'ready' || !isDownloadRequested) return;
  isDownloadRequested = false;
  if (mayCountDown()) startCountdown();
}

function mayCountDown(): boolean {
  return countdownViews > 0 && !currentCall.isPresent();
}

function startCountdown(): void {
  cancelUpdateCountdown();
  useAppStatus.getState().setCountdown(COUNTDOWN_S);
  countdownTimer = setInterval(() => {
    const { countdown, setCountdown } = useAppStatus.getState();
    if (countdown === null || !mayCountDown()) cancelUpdateCountdown();
    else if (countdown <= 1) void installUpdateNow();
    else setCountdown(countdown - 1);
  }, 1000);
}
