import { useSession } from '../chats/store';
import type { JingleRole } from '../media/jingle/directions';
import type { Recovery } from '../media/peer/peer';
import type { LogStep } from '../media/peer/report';
import { createTimers } from '../media/peer/timers';
import { doubtLine, kickReconnect } from '../session/connection';

/** A path that has failed at first may still be found. */
const GRACE_MS = 8_000;
const RECOVERY_MS = 30_000;
/** The network may be back only in the last of them, and then a new path takes a while. */
const SEARCH_MS = 15_000;
const RETRY_MS = 8_000;
const SERVER_RETRY_MS = 2_000;

/** Whoever began the call looks for a new way first, so that both seldom do at once. */
const DELAYS_MS = {
  initiator: { failed: 0, disconnected: 3_000 },
  responder: { failed: 1_500, disconnected: 4_500 },
} satisfies Record<JingleRole, Record<LostState, number>>;

type LostState = 'failed' | 'disconnected';

interface RecoveryOptions {
  role: JingleRole;
  life: AbortSignal;
  log: LogStep;
  /** Nothing comes any more, whatever the browser says of the path. */
  isSilent?(): boolean;
  /** Offers the other device new addresses. */
  restart(): Promise<void>;
  onConnected(): void;
  /** The path has gone; it may come back. */
  onInterrupted(): void;
  /** Nobody waits for the path any longer; without a time there never was one. */
  onLost(error: string, waitedMs?: number): void;
}

/** Brings the path of a call back after a change of the network. */
export function createRecovery(options: RecoveryOptions): Recovery {
  const { role, life, log, isSilent = () => false, restart } = options;
  const { onConnected, onInterrupted, onLost } = options;
  const timers = createTimers(life);
  let state: RTCPeerConnectionState = 'new';
  let wasConnected = false;
  let attempts = 0;
  let isRunning = false;
  /** When this side was back at the server, or heard of the other one again. */
  let foundAt: number | undefined;

  async function attempt(): Promise<void> {
    // The offer needs the server. Its return is the moment for the next attempt.
    if (useSession.getState().conn !== 'online') {
      // By itself the line is tried ever more rarely, and here two people wait for it.
      kickReconnect('call');
      timers.start('attempt', SERVER_RETRY_MS, () => void attempt());
      return;
    }
    attempts += 1;
    log('warn', `перезапуск ICE, попытка ${attempts}`);
    retryLater();
    try {
      await restart();
      retryLater();
    } catch (error) {
      log('warn', 'перезапуск ICE не вышел', `${error}`);
    }
  }

  /** Each new offer ends the search that the one before it has begun, on either side. */
  function retryLater(): void {
    if (isRunning) timers.start('attempt', RETRY_MS, () => void attempt());
  }

  const stopWatching = useSession.subscribe(({ conn }, before) => {
    if (conn !== 'online' || before.conn === 'online' || !(isRunning || isSilent())) return;
    foundAt = performance.now();
    log('info', 'связь с сервером вернулась – ищем новый путь');
    void attempt();
  });
  life.addEventListener('abort', stopWatching);

  function connected(): void {
    log('ok', wasConnected ? 'связь восстановлена' : 'разговор соединён');
    wasConnected = true;
    isRunning = false;
    for (const timer of ['grace', 'end', 'attempt']) timers.stop(timer);
    onConnected();
  }

  function giveUp(afterMs: number): void {
    onLost(`Связь не восстановилась за ${afterMs / 1000} с`, afterMs);
  }

  /** The first word counts, and a worse one hurries. */
  function lost(how: LostState): void {
    if (!wasConnected) {
      timers.start(
        'grace',
        GRACE_MS,
        () => state === 'failed' && onLost(`Связь потеряна (${how})`),
      );
      return;
    }
    if (!isRunning) {
      isRunning = true;
      attempts = 0;
      foundAt = undefined;
      log('warn', `связь пропала (${how}) – восстанавливаем, ждём до 30 с`);
      timers.start('end', RECOVERY_MS, () => {
        const isLate = foundAt !== undefined && performance.now() - foundAt < SEARCH_MS;
        if (isLate) timers.start('end', SEARCH_MS, () => giveUp(RECOVERY_MS + SEARCH_MS));
        else giveUp(RECOVERY_MS);
      });
      // With the path often goes the line to the server. A voice that broke off has told of it.
      if (!isSilent()) void doubtLine();
    }
    const isSearching = attempts > 0 || foundAt !== undefined;
    if (!isSearching) timers.start('attempt', DELAYS_MS[role][how], () => void attempt());
    onInterrupted();
  }

  return (now) => {
    state = now;
    if (now === 'connected') connected();
    if (now === 'connecting' && isRunning) {
      foundAt ??= performance.now();
      retryLater();
    }
    if (now === 'failed' || now === 'disconnected') lost(now);
  };
}
