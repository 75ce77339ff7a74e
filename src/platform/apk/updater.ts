/*
 * Connects an update cycle to the Android app: timers, a return to the foreground and network
 * changes prompt the cycle, and a service built on the two phone plugins installs what it has
 * downloaded. States that the cycle publishes go out to the registered listeners, and a failed
 * installation reports its outcome through the same cycle. A missing permission is remembered
 * between attempts, so that the installation is tried again when the page is next seen.
 */
import type { BridgeSubstitutes } from '../../bridge/bridge';
import { phonePlugin } from '../../bridge/mobile';
import type { Done, UpdateState } from '../../common/bridge';
import { createUpdateCycle } from '../../common/update-cycle';
import { APK_FOLDER_URL } from '../build';
import { appLog } from '../log';
import { createApkService } from './service';

const FIRST_CHECK_MS = 12_000;
const CHECK_INTERVAL_MS = 60 * 60_000;
const ASKS_FOR_PERMISSION =
  'Android просит разрешить установку из OrvantaKinvora. Включите переключатель и вернитесь – установка продолжится сама.';

/** Not every web view has it. */
interface NetworkNavigator {
  connection?: EventTarget & { type?: string; saveData?: boolean };
}

/**
 * Keeps the Android app current, once per page. Null where nobody publishes packages, and where the
 * shell can't install them.
 */
export function startApkUpdater(): { members: BridgeSubstitutes; stop: () => void } | null {
  const installer = phonePlugin('ApkInstaller');
  const app = phonePlugin('App');
  if (!APK_FOLDER_URL || !installer || !app) return null;

  const { connection } = navigator as NetworkNavigator;
  const listeners = new Set<(state: UpdateState) => void>();
  const service = createApkService({ installer, app, folderUrl: APK_FOLDER_URL });
  const updates = createUpdateCycle({
    service,
    publish(state) {
      for (const listener of listeners) tell(listener, state);
    },
    watchNetwork(onReturn) {
      window.addEventListener('online', onReturn);
      return () => window.removeEventListener('online', onReturn);
    },
    isUnmetered: isUnmeteredNetwork,
    log: (step) => appLog.info('app', 'android update', { step }),
  });
  let isPermissionPending = false;

  async function downloadApkUpdate(): Promise<Done> {
    // One request serves both steps: with nothing downloaded it starts the download, otherwise it
    // goes straight on to install, and may then open the system's settings.
    return updates.downloaded() === null ? updates.download() : installApkUpdate();
  }

  /** Unless it `mayAsk`, the system's settings stay closed. */
  async function installApkUpdate(mayAsk = true): Promise<Done> {
    const version = updates.downloaded();
    if (version === null) return { ok: false, error: 'APK ещё не скачан' };
    // Cleared before each attempt, so only a failure of this one can leave it set. Otherwise every
    // later return to the app would start another installation.
    isPermissionPending = false;
    try {
      await service.install({ mayAsk });
      return { ok: true };
    } catch (error) {
      appLog.error('app', 'android install failed', error);
      isPermissionPending = String(error).includes('need_install_permission');
      if (isPermissionPending) {
        updates.publish({ status: 'error', message: ASKS_FOR_PERMISSION });
        return { ok: false, error: ASKS_FOR_PERMISSION };
      }
      // Any other failure puts the state back to ready with the same version, so the installation
      // stays on offer.
      updates.publish({ status: 'ready', version });
      return { ok: false, error: 'Не удалось установить обновление' };
    }
  }

  function handleVisibility(): void {
    if (document.visibilityState !== 'visible') return;
    // Whoever comes back without having allowed it isn't sent away again.
    if (isPermissionPending) void installApkUpdate(false);
    else if (!updates.retry.hurry('приложение открыто')) void updates.check();
  }

  function handleNetworkChange(): void {
    if (updates.isDownloadWanted() && isUnmeteredNetwork()) updates.retry.checkSoon('Wi-Fi');
  }

  const firstCheck = setTimeout(updates.check, FIRST_CHECK_MS);
  const checks = setInterval(updates.check, CHECK_INTERVAL_MS);
  document.addEventListener('visibilitychange', handleVisibility);
  connection?.addEventListener('change', handleNetworkChange);

  return {
    members: {
      updateGetState: async () => updates.state(),
      updateCheck: updates.check,
      updateDownload: downloadApkUpdate,
      updateInstall: () => installApkUpdate(),
      onUpdateState(listener) {
        listeners.add(listener);
        // A new listener hears the current state at once and needn't wait for the next change. The
        // set holds a listener once, however often it is added.
        tell(listener, updates.state());
        return () => listeners.delete(listener);
      },
    },
    stop() {
      clearTimeout(firstCheck);
      clearInterval(checks);
      updates.retry.end();
      document.removeEventListener('visibilitychange', handleVisibility);
      connection?.removeEventListener('change', handleNetworkChange);
    },
  };
}

/**
 * A listener that throws is logged and passed over, so those after it still get the state.
 */
function tell(listener: (state: UpdateState) => void, state: UpdateState): void {
  try {
    listener(state);
  } catch (error) {
    appLog.warn('app', 'android update listener failed', error);
  }
}

/** Where the page isn't told what the network costs, it counts as dear. */
function isUnmeteredNetwork(): boolean {
  const { connection } = navigator as NetworkNavigator;
  // Saving data outweighs the type: Wi-Fi with saveData on still counts as metered, and so does a
  // connection that doesn't tell its type.
  if (!connection || connection.saveData) return false;
  return connection.type === 'wifi' || connection.type === 'ethernet';
}
