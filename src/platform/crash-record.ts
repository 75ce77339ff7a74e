import { phonePlugin } from '../bridge/mobile';

const STORAGE_KEY = 'oc_last_error';

interface CrashRecord {
  msg: string;
  stack?: string;
  componentStack?: string;
  ts: number;
}

/** Keeps the last crash for the diagnostics screen; it outlives restarts. */
export function storeCrash(error: unknown, componentStack?: string | null): void {
  const record: CrashRecord = { ...describeError(error), ts: Date.now() };
  if (componentStack) record.componentStack = componentStack;
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(record));
  } catch {
    // The crash screen matters more than its memory.
  }
}

/** What the phone itself has written down when the app ended; "" where it has nothing. */
export async function getLastCrash(): Promise<string> {
  try {
    const text = (await phonePlugin('KeepAlive')?.lastCrash())?.text;
    return typeof text === 'string' ? text : '';
  } catch {
    return '';
  }
}

/** The last crash as text for people; "" when there is none. */
export function readLastCrashText(): string {
  try {
    const record: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? 'null');
    if (typeof record !== 'object' || record === null) return '';
    const { ts, msg, stack } = record as Partial<Record<keyof CrashRecord, unknown>>;
    const time = typeof ts === 'number' ? new Date(ts).toLocaleString('ru') : '';
    return [time, msg, stack].filter((part) => typeof part === 'string' && part).join('\n');
  } catch {
    return '';
  }
}

/** What a problem report carries. */
export function formatCrash(error: unknown, componentStack?: string | null): string {
  const { msg, stack } = describeError(error);
  return [
    `Ошибка: ${msg}`,
    '',
    'Стек:',
    stack || '(нет)',
    '',
    'Дерево компонентов:',
    componentStack || '(нет)',
  ].join('\n');
}

function describeError(error: unknown): { msg: string; stack?: string } {
  if (error instanceof Error) return { msg: error.message, stack: error.stack };
  return { msg: error === undefined || error === null ? '' : String(error) };
}
