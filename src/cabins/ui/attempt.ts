import { showError } from '../../kit/toast';
import { appLog } from '../../platform/log';

/** Does what a press asks for. A failure is told, and stands in the cabin's journal. */
export async function attempt(action: () => unknown): Promise<void> {
  try {
    await action();
  } catch (error) {
    appLog.warn('room', 'cabin action failed', error);
    showError(error);
  }
}
