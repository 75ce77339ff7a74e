import type { CryptoWorkerOp, CryptoWorkerOps, CryptoWorkerReply } from '../common/crypto-requests';
import { appLog } from '../platform/log';

const TIMEOUT_MS = 15_000;

interface Waiting {
  resolve(result: unknown): void;
  reject(error: Error): void;
  startTimer(): ReturnType<typeof setTimeout>;
  timer?: ReturnType<typeof setTimeout>;
}

/**
 * The worker's answer that this one operation is impossible; its keys are as they were before.
 * Whatever else goes wrong says nothing about the operation, which may succeed at the next try.
 */
export class WorkerRefusal extends Error {
  /** What the worker's text begins with, as "NoSession". */
  get code(): string {
    return this.message.split(':', 1)[0] ?? '';
  }
}

/**
 * One crypto worker from its first request to its end. Whatever goes wrong ends it for good, with
 * all that still waits for it; the next operation begins another life.
 */
export interface WorkerLife {
  readonly isOver: boolean;
  /** Whose key store the worker holds. */
  hydratedAccount: string | null;
  request<Op extends CryptoWorkerOp>(
    op: Op,
    args: CryptoWorkerOps[Op]['args'],
    timeoutMs?: number,
  ): Promise<CryptoWorkerOps[Op]['result']>;
  end(reason: string): void;
  /** Fails once the life is over: what was waited for must not be used any more. */
  check(): void;
}

export function createWorkerLife(startWorker: () => Worker): WorkerLife {
  const waiting = new Map<number, Waiting>();
  let worker: Worker | null = null;
  let nextRequestId = 1;
  /** A slow line may take longer to bring the program than any request may take. */
  let isLoaded = false;

  const life = {
    isOver: false,
    hydratedAccount: null as string | null,

    request<Op extends CryptoWorkerOp>(
      op: Op,
      args: CryptoWorkerOps[Op]['args'],
      timeoutMs = TIMEOUT_MS,
    ) {
      return new Promise<CryptoWorkerOps[Op]['result']>((resolve, reject) => {
        life.check();
        const id = nextRequestId++;
        const startTimer = () =>
          setTimeout(() => life.end(`omemo worker timeout ${timeoutMs}ms op=${op}`), timeoutMs);
        const timer = isLoaded ? startTimer() : undefined;
        waiting.set(id, { resolve: resolve as Waiting['resolve'], reject, startTimer, timer });
        try {
          worker ??= start();
          worker.postMessage({ ...args, id, op });
        } catch (error) {
          appLog.error('omemo', 'crypto worker request failed', { op, error });
          life.end('OMEMO worker request failed');
        }
      });
    },

    end(reason: string) {
      if (life.isOver) return;
      life.isOver = true;
      worker?.terminate();
      for (const { reject, timer } of waiting.values()) {
        clearTimeout(timer);
        reject(new Error(reason));
      }
      waiting.clear();
    },

    check() {
      if (life.isOver) throw new Error('OMEMO worker operation was cancelled');
    },
  };

  function start(): Worker {
    const started = startWorker();
    started.onmessage = ({ data }: MessageEvent<CryptoWorkerReply>) => receive(data);
    started.onerror = ({ message, filename, lineno }) => {
      if (life.isOver) return;
      appLog.error('omemo', 'WORKER_ERROR', { message, filename, lineno });
      life.end('OMEMO worker failed');
    };
    appLog.info('omemo', 'crypto worker started');
    return started;
  }

  function receive(reply: CryptoWorkerReply): void {
    if (!isLoaded) {
      isLoaded = true;
      for (const request of waiting.values()) request.timer = request.startTimer();
    }
    const request = waiting.get(reply.id);
    if (!request) return;
    waiting.delete(reply.id);
    clearTimeout(request.timer);
    if (reply.ok) request.resolve(reply.result);
    else request.reject(new WorkerRefusal(reply.error || 'worker error'));
  }

  return life;
}
