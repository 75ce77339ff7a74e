import type { RadarProbeResult } from '../bridge';
import { isRecord } from '../record';
import { APPLICATION_VERSION } from '../version';

const RADAR_HEARTBEAT_MS = 12 * 3_600_000;
const RADAR_QUEUE_MAX = 50;
const MOST_SENT_PER_RUN = 10;
const USER_LENGTH = 30;

export type RadarSendReason = 'manual' | 'first' | 'changed' | 'heartbeat';

export interface RadarReport {
  v: 1;
  user: string;
  kind: 'radar';
  title: string;
  manual: boolean;
  reason: RadarSendReason;
  at: string;
  app: { version: string; platform: string };
  body: string;
  /** Only of a report that had to wait. */
  delayed?: true;
  delayedSec?: number;
}

export interface QueuedReport {
  payload: RadarReport;
  queuedAt: number;
}

interface LastReport {
  lastVerdict: string;
  lastHeartbeat: number;
}

/** Why this measurement is worth a report; null for one that stays on this device. */
export function radarSendReason(
  { lastVerdict, lastHeartbeat }: LastReport,
  verdict: string,
  isManual: boolean,
  nowMs: number,
): RadarSendReason | null {
  if (isManual) return 'manual';
  if (!lastVerdict) return 'first';
  if (verdict !== lastVerdict) return 'changed';
  // Either way: the clock may have been wrong at the last report.
  return Math.abs(nowMs - lastHeartbeat) > RADAR_HEARTBEAT_MS ? 'heartbeat' : null;
}

export function radarReportPayload(
  { who, verdictCode, rawReport }: RadarProbeResult,
  reason: RadarSendReason,
  platform: string,
  nowMs: number,
): RadarReport {
  const manual = reason === 'manual';
  return {
    v: 1,
    user: `radar-${who.replace(/\s+/g, '_')}`.slice(0, USER_LENGTH),
    kind: 'radar',
    title: `Radar: ${verdictCode}${manual ? ' (manual)' : ''}`,
    manual,
    reason,
    at: new Date(nowMs).toISOString(),
    app: { version: APPLICATION_VERSION, platform },
    body: rawReport,
  };
}

/** Adds a report that has to wait; the oldest make room. */
export function queueRadarReport(
  queue: readonly QueuedReport[],
  payload: RadarReport,
  nowMs: number,
): QueuedReport[] {
  return [...queue, { payload, queuedAt: nowMs }].slice(-RADAR_QUEUE_MAX);
}

/** Sends what has waited, the oldest first, until one fails; answers what still waits. */
export async function flushRadarQueue(
  queue: readonly QueuedReport[],
  send: (report: RadarReport) => Promise<boolean>,
  nowMs: number,
): Promise<QueuedReport[]> {
  let sent = 0;
  for (const entry of queue.slice(0, MOST_SENT_PER_RUN)) {
    if (!(await send(delayedRadarPayload(entry, nowMs)))) break;
    sent++;
  }
  return queue.slice(sent);
}

export function isQueuedReport(value: unknown): value is QueuedReport {
  return isRecord(value) && isRecord(value.payload) && typeof value.queuedAt === 'number';
}

function delayedRadarPayload({ payload, queuedAt }: QueuedReport, nowMs: number): RadarReport {
  const delayedSec = Math.max(0, Math.round((nowMs - queuedAt) / 1000));
  return { ...payload, delayed: true, delayedSec };
}
