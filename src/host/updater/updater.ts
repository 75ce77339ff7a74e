import type { Done, HostHandlers, UpdateState } from '../../common/bridge';
import { createUpdateCycle } from '../../common/update-cycle';
import type { InstallNote } from './installing';
import type { InstallingService } from './service';

const FIRST_UPDATE_CHECK_MS = 25_000;
const UPDATE_CHECK_INTERVAL_MS = 30 * 60_000;
const FOCUS_CHECK_GAP_MS = 10 * 60_000;
const NETWORK_POLL_MS = 15_000;

interface UpdaterOptions {
  service: InstallingService;
  /** Tells every window. */
  publish: (state: UpdateState) => void;
  quit: () => void;
  isOnline: () => boolean;
  note: InstallNote;
  log: (text: string) => void;
}

/**
 * Keeps an installed application current: checks by itself, downloads only when the user has asked
 * for it, and installs when the application ends.
 */
export function createUpdater({ service, publish, quit, isOnline, note, log }: UpdaterOptions) {
  // The first check waits until the start is over, though the new window gains focus at once.
  let lastUpdateCheckAt = Date.now();
  let isRestartWanted = false;

  const updates = createUpdateCycle({
    service: {
      check() {
        lastUpdateCheckAt = Date.now();
        return service.check();
      },
      download: service.download,
    },
    publish,
    log,
    watchNetwork(onReturn) {
      let wasOnline = isOnline();
      const poll = setInterval(() => {
        const isBack = !wasOnline && isOnline();
        wasOnline = isOnline();
        if (isBack) onReturn();
      }, NETWORK_POLL_MS);
      return () => clearInterval(poll);
    },
  });
  const failed = note.takeFailed();
  if (failed) {
    log(`версия ${failed} не установилась`);
    updates.publish({
      status: 'error',
      message: `Версия ${failed} не установилась, работает прежняя. Установщик мог остановить антивирус`,
    });
  }
  const timers = [
    setTimeout(updates.check, FIRST_UPDATE_CHECK_MS),
    setInterval(updates.check, UPDATE_CHECK_INTERVAL_MS),
  ];

  function installUpdate(): Done {
    if (updates.downloaded() === null) return { ok: false, error: 'не скачано' };
    if (!service.isDownloaded()) {
      // Virus scanners take away what they don't know.
      updates.forgetDownload();
      void updates.download();
      return { ok: false, error: 'Скачанное обновление пропало, качаем его ещё раз' };
    }
    log('перезапуск для установки');
    isRestartWanted = true;
    quit();
    return { ok: true };
  }

  return {
    handlers: {
      updateGetState: updates.state,
      async updateCheck() {
        await updates.check();
        return { ok: true };
      },
      updateDownload: updates.download,
      updateInstall: installUpdate,
    } satisfies Partial<HostHandlers>,

    handleResume: () => updates.retry.hurry('проснулись'),

    handleFocus(): void {
      if (Date.now() - lastUpdateCheckAt >= FOCUS_CHECK_GAP_MS) void updates.check();
    },

    /** Every quit begins with it, and none is taken back. */
    stop(): void {
      for (const timer of timers) clearTimeout(timer);
      updates.retry.end();
    },

    /**
     * The application is asked for again while it ends. True when the installer starts it, which
     * would end a copy that is started before.
     */
    startAfterwards(): boolean {
      const isInstalling = updates.downloaded() !== null;
      if (isInstalling) isRestartWanted = true;
      return isInstalling;
    },

    /** The system ends, and would end the installer halfway. */
    postpone: updates.forgetDownload,

    /**
     * For the last moment of the process, when everything is written. Answers whether the
     * application has to start itself again, because an installation that should do it has failed.
     */
    finish(): boolean {
      const version = updates.downloaded();
      if (version === null) return false;
      note.write(version);
      return !service.install(isRestartWanted) && isRestartWanted;
    },
  };
}
