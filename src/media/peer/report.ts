import { detectPlatform } from '../../platform/detect';
import { appLog } from '../../platform/log';

const CALL_REPORT_MAX_LINES = 200;

export interface CallReportLine {
  /** Milliseconds since the report began. */
  t: number;
  level: 'info' | 'ok' | 'warn' | 'error';
  text: string;
}

let lines: readonly CallReportLine[] = [];
let startedAt = 0;
const listeners = new Set<() => void>();

/** Every step of the last call, in words that its user can send to whoever helps. */
export function startCallReport(title: string): void {
  lines = [];
  startedAt = Date.now();
  logCallStep('info', title);
}

export function logCallStep(level: CallReportLine['level'], text: string, data?: unknown): void {
  startedAt ||= Date.now();
  const line = { t: Date.now() - startedAt, level, text: withData(text, data) };
  lines = [...lines, line].slice(-CALL_REPORT_MAX_LINES);
  appLog[level === 'ok' ? 'info' : level]('call', `[отчёт] ${line.text}`);
  for (const listener of listeners) listener();
}

/** A new list after each change. */
export function callReportLines(): readonly CallReportLine[] {
  return lines;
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
    ...lines.map(({ t, level, text }) => {
      const seconds = `${t / 1000}`.padStart(6);
      return `${seconds}s ${level.toUpperCase().padEnd(5)} ${text}`;
    }),
  ].join('\n');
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
