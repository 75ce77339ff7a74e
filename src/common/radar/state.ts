import type { RadarProbeResult } from '../bridge';
import { isRecord } from '../record';
import { isQueuedReport, type QueuedReport } from './report';

const RADAR_HISTORY_MAX_LINES = 25;
const CLOCK_LENGTH = 8;

/** What the radar remembers from run to run. */
export interface RadarState {
  lastVerdict: string;
  lastProbeAt: number;
  lastOperator: string;
  lastReport: string;
  /** One line for each run, the newest first. */
  history: string;
  /** When the last report was made, whether or not it has arrived. */
  lastHeartbeat: number;
  queue: QueuedReport[];
}

/** Takes of a stored state whatever is usable. */
export function readRadarState(stored: unknown): RadarState {
  const fields = isRecord(stored) ? stored : {};
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  const time = (value: unknown) => (typeof value === 'number' ? value : 0);
  return {
    lastVerdict: text(fields.lastVerdict),
    lastProbeAt: time(fields.lastProbeAt),
    lastOperator: text(fields.lastOperator),
    lastReport: text(fields.lastReport),
    history: text(fields.history),
    lastHeartbeat: time(fields.lastHeartbeat),
    queue: Array.isArray(fields.queue) ? fields.queue.filter(isQueuedReport) : [],
  };
}

export function radarHistoryAdd(
  history: string,
  { timestamp, operator, verdictCode }: RadarProbeResult,
): string {
  const line = `[${timestamp.slice(-CLOCK_LENGTH)}] ${operator} -> ${verdictCode}`;
  const lines = [line, ...history.split('\n')].filter((text) => text.trim() !== '');
  return lines.slice(0, RADAR_HISTORY_MAX_LINES).join('\n');
}
