import { detectPlatform } from '../../platform/detect';
import { appLog } from '../../platform/log';

const CALL_REPORT_MAX_LINES = 200;

export interface CallReportLine {
  /** Milliseconds since the report began. */
  t: number;
  level: 'info' | 'ok' | 'warn' | 'error';
  text: string;
}

/** Writes down one step of a connection. */
export type LogStep = (level: CallReportLine['level'], text: string, data?: unknown) => void;

interface CallReport {
  lines: readonly CallReportLine[];
  log: LogStep;
}

let latest = createReport();
const listeners = new Set<() => void>();

/**
 * Every step of one call, in words that its user can send to whoever helps. What is told of an
 * earlier call goes on in that one's report, and people see the newest.
 */
export function startCallReport(title: string): LogStep {
  latest = createReport();
  latest.log('info', title);
  return latest.log;
}

/** For what has no call yet. */
export const logCallStep: LogStep = (...step) => latest.log(...step);

/** A new list after each change. */
export function callReportLines(): readonly CallReportLine[] {
  return latest.lines;
}

export function subscribeCallReport(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function callReportText(): string {
  return [
    'Отчёт о звонке Orvanta',
    `Платформа: ${detectPlatform()}`,
    `UA: ${navigator.userAgent}`,
    `Время: ${new Date().toISOString()}`,
    '',
    ...latest.lines.map(({ t, level, text }) => {
      const seconds = `${t / 1000}`.padStart(6);
      return `${seconds}s ${level.toUpperCase().padEnd(5)} ${text}`;
    }),
  ].join('\n');
}

function createReport(): CallReport {
  let startedAt = 0;
  const report: CallReport = {
    lines: [],
    log(level, text, data) {
      startedAt ||= Date.now();
      const line = { t: Date.now() - startedAt, level, text: withData(text, data) };
      report.lines = [...report.lines, line].slice(-CALL_REPORT_MAX_LINES);
      appLog[level === 'ok' ? 'info' : level]('call', `[отчёт] ${line.text}`);
      for (const listener of listeners) listener();
    },
  };
  return report;
}

function withData(text: string, data: unknown): string {
  if (data === undefined) return text;
  try {
    const added = typeof data === 'string' ? data : JSON.stringify(data);
    return added && added !== '{}' ? `${text} ${added}` : text;
  } catch {
    return `${text} [не сериализуется]`;
  }
}
