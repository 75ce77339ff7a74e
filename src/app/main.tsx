import { createRoot } from 'react-dom/client';
import { playBootSound } from '../alerts/sounds';
import { androidMembers } from '../bridge/android/members';
import { getHostBridge, installSubstitutes } from '../bridge/bridge';
import { tellOfStorageTrouble } from '../kit/storage-notice';
import { installAlertToast } from '../kit/toast';
import { initLocalHistory } from '../messaging/archive/history';
import { startApkUpdater } from '../platform/apk/updater';
import { buildVersion } from '../platform/build';
import { applyShellDataset, detectPlatform } from '../platform/detect';
import { blendStatusBar, initScreenInsets } from '../platform/insets';
import { browserKeptFiles } from '../platform/kept-files';
import { initKeyboardHandling } from '../platform/keyboard';
import { appLog } from '../platform/log';
import { followLook } from '../platform/look';
import { platformNetFetch } from '../platform/net/net-fetch';
import { startRadar } from '../platform/radar';
import { webSaveFile } from '../platform/save-file';
import { useSettings } from '../platform/settings';
import { startShareIntake } from '../platform/share-intake';
import { keepContactList } from '../session/stored-contacts';
import { App } from './App';
import { writeBeforeQuit } from './before-quit';
import { ErrorBoundary } from './ErrorBoundary';
import { fillPlan } from './plan';

fillPlan();
initLocalHistory();
keepContactList();

// The order matters: the host can ask for the last writes from the first moment on, and everything
// that logs comes after the logger's session line.
const host = getHostBridge();
host?.onAppFlush?.(writeBeforeQuit);
installSubstitutes({
  ...(!host?.keptWrite && browserKeptFiles()),
  netFetch: platformNetFetch,
  ...androidMembers((text, details) => appLog.warn('history', text, details)),
  ...(detectPlatform() === 'web' && { saveFile: webSaveFile }),
  ...startApkUpdater()?.members,
});

document.documentElement.dataset.appVersion = buildVersion();
applyShellDataset();
window.addEventListener('resize', applyShellDataset);
blendStatusBar();
initScreenInsets();
initKeyboardHandling();
startShareIntake();
void startRadar(useSettings.getState().radarEnabled);

appLog.sessionStart();
appLog.installCrashHooks();
installAlertToast();
tellOfStorageTrouble();
appLog.info('app', 'renderer boot', {
  hasBridge: host !== null,
  platform: host?.platform,
  detected: detectPlatform(),
  href: location.href,
});
appLog.marker('BOOT');
playBootSound();

followLook(document.documentElement);

const root = document.getElementById('root');
if (!root) throw new Error('the page has no root element');
createRoot(root).render(
  <ErrorBoundary>
    <App />
  </ErrorBoundary>,
);
