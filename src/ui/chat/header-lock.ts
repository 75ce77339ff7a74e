import { showToast } from '../../kit/toast';
import { omemoManager } from '../../omemo/manager';
import { errorText } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { useSettings } from '../../platform/settings';

/** Presses the lock in a chat's header. It can't be opened: whatever is sent is encrypted. */
export async function toggleHeaderLock(): Promise<void> {
  const { omemoEnabled: wasOn, patch } = useSettings.getState();
  const omemoEnabled = !wasOn;
  patch({ omemoEnabled });
  appLog.info('omemo', 'user lock (header)', { omemoEnabled });
  try {
    const { ok, message } = await omemoManager.setEnabled(omemoEnabled);
    if (ok || !message) return;
    showToast(message);
    patch({ omemoEnabled: wasOn });
  } catch (error) {
    appLog.warn('omemo', 'toggle failed', error);
    showToast(`OMEMO: ${errorText(error)}`);
    patch({ omemoEnabled: false });
  }
}
