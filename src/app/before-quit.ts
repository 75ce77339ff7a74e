import { flushLocalHistoryNow } from '../messaging/archive/history';
import { cryptoWorker } from '../omemo/worker-client';
import { flushDelayedWrites } from '../platform/delayed-write';
import { appLog } from '../platform/log';
import { recordsCopied } from '../platform/record-copies';
import { useSettings } from '../platform/settings';
import { closeBeforeQuit } from '../session/connection';
import { filesHandedOver } from '../ui/composer/send-composed';

/**
 * What is written before the host ends, side by side. The host waits 4 s at most, so each line must
 * only finish what is pending.
 */
const WRITES: readonly (() => Promise<void>)[] = [
  () => useSettings.flush(),
  () => cryptoWorker.flushOmemoNow(),
  flushLocalHistoryNow,
  async () => flushDelayedWrites(),
  filesHandedOver,
  closeBeforeQuit,
];

/** Writes everything pending; one failure neither stops nor hides the others. */
export async function writeBeforeQuit(): Promise<void> {
  const outcomes = await Promise.allSettled(WRITES.map(async (write) => write()));
  await recordsCopied();
  for (const outcome of outcomes) {
    if (outcome.status === 'rejected')
      appLog.error('app', 'write before quit failed', outcome.reason);
  }
  appLog.info('app', 'дозапись перед выходом завершена');
}
