import { join } from 'node:path';
import { app, BrowserWindow, net, powerMonitor } from 'electron';
import type { HostHandlers } from '../../common/bridge';
import { UPDATE_SOURCE } from '../../common/build';
import type { HostLog } from '../log';
import { sendEvent } from '../serve-bridge';
import { createInstallNote } from './installing';
import { canInstallUpdates, createUpdateService } from './service';
import { createUpdater } from './updater';

export interface StartedUpdater {
  handlers: Partial<HostHandlers>;
  /** See `createUpdater`. */
  startAfterwards(): boolean;
}

interface StartOptions {
  /** Where this copy keeps its data. */
  folder: string;
  isDevelopmentRun: boolean;
  hostLog: HostLog;
  /** Starts the application anew once this process has ended. */
  startAgain: () => void;
}

/** A development run can't replace itself. */
const DEVELOPMENT_HANDLERS = {
  updateGetState: () => ({ status: 'idle' }),
  updateCheck: () => ({ ok: false, error: 'В режиме разработки обновления выключены' }),
  updateDownload: () => ({ ok: false, error: 'dev' }),
  updateInstall: () => ({ ok: false, error: 'не скачано' }),
} satisfies Partial<HostHandlers>;

/** The updater of this copy, or null where nobody publishes updates for it. */
export function startUpdater({
  folder,
  isDevelopmentRun,
  hostLog,
  startAgain,
}: StartOptions): StartedUpdater | null {
  if (!UPDATE_SOURCE) return null;
  const log = (text: string) => hostLog.write('updater', text);
  if (isDevelopmentRun) {
    log('dev – выключен');
    return { handlers: DEVELOPMENT_HANDLERS, startAfterwards: () => false };
  }
  if (!canInstallUpdates()) return null;

  const updater = createUpdater({
    service: createUpdateService({
      ...UPDATE_SOURCE,
      request: (options) => net.request(options),
      log,
    }),
    publish(state) {
      for (const window of BrowserWindow.getAllWindows()) sendEvent(window, 'onUpdateState', state);
    },
    quit: () => app.quit(),
    isOnline: () => net.isOnline(),
    note: createInstallNote(join(folder, 'installing'), app.getVersion()),
    log,
  });
  powerMonitor.on('resume', updater.handleResume);
  app.on('browser-window-focus', updater.handleFocus);
  app.on('browser-window-created', (_event, window) =>
    window.on('query-session-end', updater.postpone),
  );
  app.on('before-quit', updater.stop);
  app.on('quit', () => {
    if (updater.finish()) startAgain();
  });
  return updater;
}
