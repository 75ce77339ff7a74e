import { useSession } from '../../chats/store';
import { pingNow } from '../../session/keep-alive';
import type { JingleRole } from '../jingle/directions';
import { logCallStep } from './report';
import { createTimers } from './timers';

const RECOVERY_MS = 30_000;
const RETRY_MS = 8_000;
/** What takes the path away often takes the line to the server, too, and nobody notices for long. */
const SERVER_LIMIT_MS = 5_000;

/** Whoever began the call looks for a new way first, so that both seldom do at once. */
const DELAYS_MS = {
  initiator: { failed: 0, disconnected: 3_000 },
  responder: { failed: 1_500, disconnected: 4_500 },
} satisfies Record<JingleRole, Record<LostState, number>>;

export type LostState = 'failed' | 'disconnected';

interface RecoveryOptions {
  role: JingleRole;
  life: AbortSignal;
  /** Offers the other device new addresses. */
  restart(): Promise<void>;
  onGivenUp(): void;
}

export interface Recovery {
  /** The path is gone; the first word counts, and a worse one hurries. */
  begin(state: LostState): void;
  /** It is back. */
  end(): void;
}

/** Brings the path of a call back after a change of the network. */
export function createRecovery({ role, life, restart, onGivenUp }: RecoveryOptions): Recovery {
  const timers = createTimers(life);
  let attempts = 0;
  let isRunning = false;

  async function attempt(): Promise<void> {
    // The offer needs the server. Its return is the moment for the next attempt.
    if (useSession.getState().conn !== 'online') return;
    attempts += 1;
    logCallStep('warn', `перезапуск ICE, попытка ${attempts}`);
    timers.start('attempt', RETRY_MS, () => void attempt());
    await restart().catch((error) => logCallStep('warn', 'перезапуск ICE не вышел', `${error}`));
  }

  const stopWatching = useSession.subscribe(({ conn }, before) => {
    if (!isRunning || conn !== 'online' || before.conn === 'online') return;
    logCallStep('info', 'связь с сервером вернулась – ищем новый путь');
    void attempt();
  });
  life.addEventListener('abort', stopWatching);

  return {
    begin(state) {
      if (!isRunning) {
        isRunning = true;
        attempts = 0;
        logCallStep('warn', `связь пропала (${state}) – восстанавливаем, ждём до 30 с`);
        timers.start('end', RECOVERY_MS, onGivenUp);
        void pingNow(SERVER_LIMIT_MS);
      }
      if (attempts === 0) timers.start('attempt', DELAYS_MS[role][state], () => void attempt());
    },
    end() {
      if (isRunning) logCallStep('ok', 'связь восстановлена');
      isRunning = false;
      timers.stop('end');
      timers.stop('attempt');
    },
  };
}
