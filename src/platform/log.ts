import { getBridge, getHostBridge } from '../bridge/bridge';
import { redactLogData, redactLogText } from '../common/redact';
import { cutText } from '../common/text';
import { serializeLogData } from './log-data';

const RING_SIZE = 5000;
const LONG_TEXT_LENGTH = 8000;
/** Much of what is logged comes from strangers, who must not fill the memory and the disk with it. */
const MAX_DATA_LENGTH = 4000;
const LEVELS = ['trace', 'debug', 'info', 'warn', 'error'] as const;
const CONSOLE_METHODS = {
  trace: 'debug',
  debug: 'debug',
  info: 'info',
  warn: 'warn',
  error: 'error',
} as const;

export type LogLevel = (typeof LEVELS)[number];

export interface LogEntry {
  ts: string;
  level: LogLevel;
  cat: string;
  msg: string;
  data?: unknown;
}

let ring: LogEntry[] = [];
let sequence = 0;
let minLevel: LogLevel = 'trace';

/**
 * The client's one logger. Each entry is redacted before anything else sees it, kept in a ring of
 * the last 5000, printed, and handed to the host for the day's file.
 */
export const appLog = {
  trace: (cat: string, msg: string, ...data: unknown[]) => record('trace', cat, msg, data),
  debug: (cat: string, msg: string, ...data: unknown[]) => record('debug', cat, msg, data),
  info: (cat: string, msg: string, ...data: unknown[]) => record('info', cat, msg, data),
  warn: (cat: string, msg: string, ...data: unknown[]) => record('warn', cat, msg, data),
  error: (cat: string, msg: string, ...data: unknown[]) => record('error', cat, msg, data),

  marker(name: string, data?: unknown): void {
    record('info', 'app', `MARKER|${name}`, data === undefined ? [] : [data]);
  },

  /** A long text, of which only both ends are kept. */
  blob(cat: string, msg: string, text: string | null | undefined, max = LONG_TEXT_LENGTH): void {
    const length = text?.length ?? 0;
    if (!text || length <= max) {
      record('debug', cat, msg, [{ length, text }]);
      return;
    }
    const half = Math.floor(max / 2);
    const ends = { head: text.slice(0, half), tail: text.slice(-half) };
    record('debug', cat, msg, [{ length, ...ends, truncated: true }]);
  },

  setMinLevel(level: LogLevel): void {
    minLevel = level;
    record('info', 'app', `log minLevel → ${level}`, []);
  },
  getMinLevel: (): LogLevel => minLevel,

  getBuffer: (): LogEntry[] => [...ring],
  getText: (): string => ring.map(formatRingLine).join('\n'),
  clear(): void {
    ring = [];
    sequence = 0;
    record('info', 'app', 'log buffer cleared', []);
  },

  async openLogFolder(): Promise<void> {
    await getBridge().logOpenFolder?.();
  },

  sessionStart(): void {
    record('info', 'app', '=== RuredazIdar session start ===', [
      {
        userAgent: navigator.userAgent,
        platform: navigator.platform,
        language: navigator.language,
        href: location.href,
        desktop: getHostBridge()?.version,
        time: new Date().toISOString(),
      },
    ]);
  },

  /** The only two places where uncaught failures are logged, so each gives one line. */
  installCrashHooks(): void {
    if (typeof window === 'undefined') return;
    const marked = window as { __orvantaLogHooks?: boolean };
    if (marked.__orvantaLogHooks) return;
    marked.__orvantaLogHooks = true;
    window.addEventListener('error', (event) => {
      const { message, filename, lineno, colno, error } = event;
      const data = { message, filename, lineno, colno, error: errorRecord(error) };
      record('error', 'app', 'WINDOW_ERROR', [data]);
    });
    window.addEventListener('unhandledrejection', ({ reason }) => {
      record('error', 'app', 'UNHANDLED_REJECTION', [
        { reason: errorRecord(reason) ?? String(reason) },
      ]);
    });
    record('info', 'app', 'crash hooks installed', []);
  },
};

function record(level: LogLevel, cat: string, msg: string, args: unknown[]): void {
  if (LEVELS.indexOf(level) < LEVELS.indexOf(minLevel)) return;
  const entry: LogEntry = { ts: new Date().toISOString(), level, cat, msg: redactLogText(msg) };
  const data = serializeLogData(args.length > 1 ? args : args[0]);
  if (data !== undefined) entry.data = shortened(redactLogData(data));

  ring.push(entry);
  if (ring.length > RING_SIZE) ring.splice(0, ring.length - RING_SIZE);
  sequence += 1;

  const number = String(sequence).padStart(6, '0');
  const head = `${entry.ts} #${number} [${level.toUpperCase()}] [${cat}] ${entry.msg}`;
  const line = head + formatData(entry);
  try {
    getBridge().logWrite?.(line);
  } catch {
    // A logger that fails must not take its caller down.
  }
  const print = console[CONSOLE_METHODS[level]];
  if (entry.data === undefined) print(head);
  else print(head, entry.data);
}

function shortened(data: unknown): unknown {
  const text = JSON.stringify(data);
  return text.length <= MAX_DATA_LENGTH ? data : `${cutText(text, MAX_DATA_LENGTH)}…`;
}

function formatRingLine(entry: LogEntry): string {
  return `${entry.ts} [${entry.level}] [${entry.cat}] ${entry.msg}${formatData(entry)}`;
}

function formatData({ data }: LogEntry): string {
  return data === undefined ? '' : ` ${JSON.stringify(data)}`;
}

function errorRecord(value: unknown) {
  if (!(value instanceof Error)) return undefined;
  return { name: value.name, message: value.message, stack: value.stack };
}
