import { abortable } from '../abortable';
import type { RadarProbeResult, RadarStatus } from '../bridge';
import { describeMeasurement, type RadarDevice } from './measure';
import {
  flushRadarQueue,
  queueRadarReport,
  type RadarReport,
  type RadarSendReason,
  radarReportPayload,
  radarSendReason,
} from './report';
import { type RadarState, radarHistoryAdd, readRadarState } from './state';
import type { RadarTarget } from './targets';

const RADAR_INTERVAL_MS = 30 * 60_000;
const RADAR_FIRST_DELAY_MS = 15_000;
const RADAR_PROBE_TIMEOUT_MS = 4_000;
/** Browsers let the timers of a hidden page wait for up to a minute. */
const LATE_MS = 2 * 60_000;

/** What differs between a host and a page that measure. */
export interface RadarPorts {
  platform: 'desktop' | 'web';
  targets: readonly RadarTarget[];
  describeDevice(account: string): RadarDevice;
  /** Rejects when nobody answers. What is still open at the signal has to be closed. */
  reach(address: string, signal: AbortSignal): Promise<{ ok: boolean; detail: string }>;
  /** Whether the report has arrived; null where the build names nobody who receives any. */
  send: ((report: RadarReport, signal: AbortSignal) => Promise<boolean>) | null;
  sendLimitMs: number;
  /** The stored state, or anything else where there is none. */
  load(): Promise<unknown>;
  save(state: RadarState): Promise<void>;
  now(): number;
  /** Calls back later, unless what it answers is called before. */
  after(delayMs: number, callback: () => void): () => void;
  onRun(run: RadarRun): void;
  onFailure(what: 'probe' | 'state save', error: unknown): void;
}

export interface RadarRun {
  verdict: string;
  /** null for a run that nobody is told of. */
  reason: RadarSendReason | null;
  isSent: boolean;
  /** Reports that wait for the network, and those that need not any more. */
  queue: number;
  flushed: number;
}

/**
 * Measures whether the network lets only listed addresses through: every half hour while it is
 * switched on, and whenever somebody asks.
 */
export function createRadar(ports: RadarPorts) {
  const { now, after } = ports;
  let isOn = false;
  let account = '';
  let cancelNext: (() => void) | null = null;
  let running: Promise<RadarProbeResult> | null = null;

  function schedule(delayMs: number): void {
    const dueAtMs = now() + delayMs;
    cancelNext?.();
    cancelNext = after(delayMs, async () => {
      cancelNext = null;
      // The computer has slept, and its network takes a moment longer to wake up.
      if (now() - dueAtMs > LATE_MS) {
        schedule(RADAR_FIRST_DELAY_MS);
        return;
      }
      await run(false).catch((error) => ports.onFailure('probe', error));
      if (isOn) schedule(RADAR_INTERVAL_MS);
    });
  }

  /** Whoever asks during a run gets its result. */
  function run(isManual: boolean): Promise<RadarProbeResult> {
    running ??= measure(isManual).finally(() => {
      running = null;
    });
    return running;
  }

  async function measure(isManual: boolean): Promise<RadarProbeResult> {
    const device = ports.describeDevice(account);
    const targets = await Promise.all(ports.targets.map(tryTarget));
    const nowMs = now();
    const result = describeMeasurement(device, targets, nowMs);
    const before = await readState();
    const reason = ports.send && radarSendReason(before, result.verdictCode, isManual, nowMs);
    const report = reason && radarReportPayload(result, reason, ports.platform, nowMs);
    const { queue, ...sending } = await sendReports(before, report, nowMs);
    const state = {
      lastVerdict: result.verdictCode,
      lastProbeAt: nowMs,
      lastOperator: result.operator,
      lastReport: result.rawReport,
      history: radarHistoryAdd(before.history, result),
      lastHeartbeat: reason ? nowMs : before.lastHeartbeat,
      queue,
    };
    ports.onRun({ verdict: result.verdictCode, reason, queue: queue.length, ...sending });
    await ports.save(state).catch((error) => ports.onFailure('state save', error));
    return result;
  }

  async function tryTarget({ label, address }: RadarTarget) {
    const startedAtMs = now();
    try {
      const reached = await within(RADAR_PROBE_TIMEOUT_MS, (signal) =>
        ports.reach(address, signal),
      );
      const ms = Math.max(0, Math.round(now() - startedAtMs));
      return { label, hit: { ...reached, ms } };
    } catch (error) {
      return { label, hit: { ok: false, detail: nameOf(error) } };
    }
  }

  /** First what has waited, so that all arrive in order. What can't be sent waits. */
  async function sendReports(before: RadarState, report: RadarReport | null, nowMs: number) {
    // What an earlier build has left must not wait for ever.
    if (!ports.send) return { queue: [], flushed: 0, isSent: false };
    const waiting = await flushRadarQueue(before.queue, send, nowMs);
    const flushed = before.queue.length - waiting.length;
    const isSent = report !== null && waiting.length === 0 && (await send(report));
    const queue = report && !isSent ? queueRadarReport(waiting, report, nowMs) : waiting;
    return { queue, flushed, isSent };
  }

  async function send(report: RadarReport): Promise<boolean> {
    try {
      return await within(
        ports.sendLimitMs,
        async (signal) => (await ports.send?.(report, signal)) ?? false,
      );
    } catch {
      return false;
    }
  }

  /** The whole time counts: a server may also answer without ever coming to an end. */
  async function within<Result>(
    limitMs: number,
    job: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const limit = new AbortController();
    const late = Object.assign(new Error('timeout'), { code: 'timeout' });
    const cancel = after(limitMs, () => limit.abort(late));
    try {
      return await abortable(job(limit.signal), limit.signal);
    } finally {
      cancel();
      limit.abort();
    }
  }

  async function readState(): Promise<RadarState> {
    return readRadarState(await ports.load().catch(() => null));
  }

  return {
    /** A run that has begun is finished also when the radar is switched off. */
    setEnabled(on: boolean): void {
      isOn = on;
      if (!on) {
        cancelNext?.();
        cancelNext = null;
      } else if (!cancelNext) schedule(RADAR_FIRST_DELAY_MS);
    },

    /** Whose device the reports name. */
    setAccount(jid: string): void {
      account = jid.trim();
    },

    probe: () => run(true),

    async status(): Promise<RadarStatus> {
      const { queue, lastHeartbeat, ...last } = await readState();
      return { enabled: isOn, ...last, account, queued: queue.length };
    },
  };
}

function nameOf(error: unknown): string {
  const { code, name } = Object(error) as { code?: unknown; name?: unknown };
  return typeof code === 'string' ? code : String(name ?? 'Error');
}
