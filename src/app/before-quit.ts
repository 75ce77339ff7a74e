import { appLog } from '../platform/log';
import { recordsCopied } from '../platform/record-copies';
import { BEFORE_QUIT } from './plan';

/** Writes everything pending; one failure neither stops nor hides the others. */
export async function writeBeforeQuit(): Promise<void> {
  const outcomes = await Promise.allSettled(BEFORE_QUIT.map(async (write) => write()));
  await recordsCopied();
  for (const outcome of outcomes) {
    if (outcome.status === 'rejected')
      appLog.error('app', 'write before quit failed', outcome.reason);
  }
  appLog.info('app', 'дозапись перед выходом завершена');
}
