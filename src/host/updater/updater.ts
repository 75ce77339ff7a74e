import type { Done, HostHandlers, UpdateState } from '../../common/bridge';
import { updaterRetryDelayMs } from '../../common/retry-delay';
import type { UpdateService } from './service';

const FIRST_UPDATE_CHECK_MS = 25_000;
const UPDATE_CHECK_INTERVAL_MS = 30 * 60_000;
const FOCUS_CHECK_GAP_MS = 10 * 60_000;
const NETWORK_POLL_MS = 15_000;
const WAKE_UP_SPREAD_MS = 5_000;

interface UpdaterOptions {
  service: UpdateService;
  /** Tells every window. */
  publish: (state: UpdateState) => void;
  quit: () => void;
  isOnline: () => boolean;
  log: (text: string) => void;
}

/**
 * Keeps an installed application current: checks by itself, downloads only when the user has asked
 * for it, and installs when the application ends.
 */
export function createUpdater({ service, publish, quit, isOnline, log }: UpdaterOptions) {
  let updateState: UpdateState = { status: 'idle' };
  // The first check waits until the start is over, though the new window gains focus at once.
  let lastUpdateCheckAt = Date.now();
  let checking: Promise<void> | null = null;
  let downloading: Promise<Done> | null = null;
  /** What the last check has found. */
  let offeredVersion: string | null = null;
  /** The user asked for the download, and it goes on by itself after every failure. */
  let downloadWanted = false;
  let downloadedVersion: string | null = null;
  let isRestartWanted = false;

  const retry = createRetry({ isOnline, log, check: checkForUpdates });
  const timers = [
    setTimeout(checkForUpdates, FIRST_UPDATE_CHECK_MS),
    setInterval(checkForUpdates, UPDATE_CHECK_INTERVAL_MS),
  ];

  function publishUpdateState(state: UpdateState): void {
    updateState = state;
    publish(state);
  }

  function reportUpdateError(message: string): void {
    log(`ошибка ${message}`);
    const minutes = retry.schedule();
    publishUpdateState({
      status: 'error',
      message: `${message}. Повторим сами через ${minutes} мин`,
    });
  }

  function checkForUpdates(): Promise<void> {
    if (downloading || downloadedVersion !== null) return Promise.resolve();
    checking ??= askService().finally(() => {
      checking = null;
    });
    return checking;
  }

  async function askService(): Promise<void> {
    lastUpdateCheckAt = Date.now();
    publishUpdateState({ status: 'checking' });
    try {
      offeredVersion = await service.check();
    } catch (error) {
      reportUpdateError(messageOf(error));
      return;
    }
    if (offeredVersion === null) {
      downloadWanted = false;
      retry.end();
      publishUpdateState({ status: 'none' });
      return;
    }
    log(`есть версия ${offeredVersion}`);
    // Whoever waits for the download has seen it fail: the next failure has to wait longer.
    if (downloadWanted) retry.cancel();
    else retry.end();
    publishUpdateState({ status: 'available', version: offeredVersion });
    if (downloadWanted) void fetchUpdate();
  }

  async function downloadUpdate(): Promise<Done> {
    downloadWanted = true;
    await checking;
    if (downloadedVersion !== null) return { ok: true };
    if (!downloadWanted) return { ok: false, error: 'Установлена последняя версия' };
    return fetchUpdate();
  }

  function fetchUpdate(): Promise<Done> {
    downloading ??= runDownload().finally(() => {
      downloading = null;
    });
    return downloading;
  }

  async function runDownload(): Promise<Done> {
    try {
      if (offeredVersion === null) throw new Error('Новая версия ещё не найдена');
      const version = offeredVersion;
      const show = (percent: number, speed: number) =>
        publishUpdateState({ status: 'downloading', version, percent, speed });
      show(0, 0);
      await service.download(({ percent, bytesPerSecond }) =>
        show(Math.round(percent), Math.round(bytesPerSecond / 1024)),
      );
      log(`скачано ${version}`);
      downloadWanted = false;
      downloadedVersion = version;
      retry.end();
      publishUpdateState({ status: 'ready', version });
      return { ok: true };
    } catch (error) {
      const message = messageOf(error);
      reportUpdateError(message);
      return { ok: false, error: message };
    }
  }

  function installUpdate(): Done {
    if (downloadedVersion === null) return { ok: false, error: 'не скачано' };
    if (!service.isDownloaded()) {
      // Virus scanners take away what they don't know.
      downloadedVersion = null;
      void downloadUpdate();
      return { ok: false, error: 'Скачанное обновление пропало, качаем его ещё раз' };
    }
    log('перезапуск для установки');
    isRestartWanted = true;
    quit();
    return { ok: true };
  }

  return {
    handlers: {
      updateGetState: () => updateState,
      async updateCheck() {
        await checkForUpdates();
        return { ok: true };
      },
      updateDownload: downloadUpdate,
      updateInstall: installUpdate,
    } satisfies Partial<HostHandlers>,

    handleResume: () => retry.hurry('проснулись'),

    handleFocus(): void {
      if (Date.now() - lastUpdateCheckAt >= FOCUS_CHECK_GAP_MS) void checkForUpdates();
    },

    /** Every quit begins with it, and none is taken back. */
    stop(): void {
      for (const timer of timers) clearTimeout(timer);
      retry.end();
    },

    /**
     * The application is asked for again while it ends. True when the installer starts it, which
     * would end a copy that is started before.
     */
    startAfterwards(): boolean {
      if (downloadedVersion !== null) isRestartWanted = true;
      return downloadedVersion !== null;
    },

    /** The system ends, and would end the installer halfway. */
    postpone(): void {
      downloadedVersion = null;
    },

    /**
     * For the last moment of the process, when everything is written. Answers whether the
     * application has to start itself again, because an installation that should do it has failed.
     */
    finish(): boolean {
      if (downloadedVersion === null) return false;
      return !service.install(isRestartWanted) && isRestartWanted;
    },
  };
}

interface RetryOptions {
  isOnline: () => boolean;
  log: (text: string) => void;
  check: () => unknown;
}

/** At most one check that is still to come after a failure. It comes sooner with the network. */
function createRetry({ isOnline, log, check }: RetryOptions) {
  let attempts = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let dueAt = 0;
  let networkWatch: ReturnType<typeof setInterval> | undefined;

  function arm(delayMs: number): void {
    clearTimeout(timer);
    dueAt = Date.now() + delayMs;
    timer = setTimeout(() => {
      cancel();
      check();
    }, delayMs);
  }

  function cancel(): void {
    clearTimeout(timer);
    clearInterval(networkWatch);
    timer = undefined;
  }

  function watchNetwork(): void {
    let wasOnline = isOnline();
    networkWatch = setInterval(() => {
      const isBack = !wasOnline && isOnline();
      wasOnline = isOnline();
      if (isBack) hurry('сеть вернулась');
    }, NETWORK_POLL_MS);
  }

  function hurry(reason: string): void {
    if (!timer) return;
    log(`${reason} – повтор сейчас`);
    arm(Math.random() * WAKE_UP_SPREAD_MS);
  }

  return {
    cancel,
    hurry,

    /** Answers in how many minutes it comes. */
    schedule(): number {
      if (!timer) {
        const delayMs = updaterRetryDelayMs(attempts);
        attempts += 1;
        log(`повтор через ${Math.round(delayMs / 1000)} с`);
        arm(delayMs);
        watchNetwork();
      }
      return Math.max(1, Math.round((dueAt - Date.now()) / 60_000));
    },

    /** What failed has succeeded: the next failure is a first one again. */
    end(): void {
      cancel();
      attempts = 0;
    },
  };
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
