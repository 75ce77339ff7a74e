/*
 * Turns whatever a relay answered into a snapshot of a fixed shape. parseSnapshot goes down
 * through readService to the single fields, and what is missing or of the wrong type becomes a
 * default instead of an error; only an answer that is no record at all gives null. The stored copy
 * in binding.ts is read through it too.
 */
import { isRecord } from '../../common/record';

const SERVICE_KEY = /^[a-z][a-z-\d]{1,23}$/;
/** Many times what the maker offers. */
const MOST_SERVICES = 24;

/** What the maker's bots know of the user. */
export interface PassportSnapshot {
  telegram: TelegramAccount;
  /** In the relay's order. */
  services: Readonly<Record<string, PassportService>>;
  updatedAt: string;
}

export interface TelegramAccount {
  /** 0 when the relay doesn't say. */
  id: number;
  username: string;
}

/** One bot's view of the user. */
export interface PassportService {
  title: string;
  stats: readonly { label: string; value: string }[];
  items: readonly { title: string; meta: string; at: string }[];
  bot: string;
  updatedAt: string;
}

/** What is usable of a relay's answer, and no more of it than a screen can show. */
export function parseSnapshot(value: unknown): PassportSnapshot | null {
  if (!isRecord(value)) return null;
  const { telegram, services, updatedAt } = value;
  return {
    telegram: readTelegram(telegram, 32),
    services: Object.fromEntries(
      Object.entries(isRecord(services) ? services : {})
        .filter((entry): entry is [string, Record<string, unknown>] => {
          // Unusable entries go before the cut, so they take none of the 24 places. A key starts
          // with a letter, so none looks like a whole number, which an object would move to the
          // front.
          return SERVICE_KEY.test(entry[0]) && isRecord(entry[1]);
        })
        .slice(0, MOST_SERVICES)
        .map(([key, service]) => [key, readService(key, service)]),
    ),
    updatedAt: clipField(updatedAt, 40),
  };
}

/**
 * Without a limit the name stays whole: pollBind takes it so, and binding.ts shortens it itself.
 * An id sent as text, such as '7', counts as unknown and gives 0.
 */
export function readTelegram(value: unknown, nameLimit = Number.POSITIVE_INFINITY) {
  const { id, username } = isRecord(value) ? value : {};
  return {
    id: typeof id === 'number' && Number.isFinite(id) ? id : 0,
    username: typeof username === 'string' ? username.slice(0, nameLimit) : '',
  } satisfies TelegramAccount;
}

function readService(key: string, service: Record<string, unknown>): PassportService {
  return {
    title: clipField(service.title, 60) || key,
    stats: firstRecords(service.stats, 24)
      .map(({ label, value }) => ({ label: clipField(label, 60), value: clipField(value, 120) }))
      .filter(({ label }) => label),
    items: firstRecords(service.items, 50)
      .map(({ title, meta, at }) => ({
        title: clipField(title, 120),
        meta: clipField(meta, 120),
        at: clipField(at, 40),
      }))
      .filter(({ title }) => title),
    bot: clipField(service.bot, 24),
    updatedAt: clipField(service.updatedAt, 40),
  };
}

/**
 * The cut comes first, so unusable entries count towards the limit, and no more than that many are
 * looked at in a long list.
 */
function firstRecords(list: unknown, limit: number): Record<string, unknown>[] {
  return Array.isArray(list) ? list.slice(0, limit).filter(isRecord) : [];
}

/** Bots also send numbers. */
function clipField(value: unknown, length: number): string {
  // A number is never shortened: 12.5 becomes '12.5'. A 0 becomes '0', which still passes as a
  // label or title.
  if (typeof value === 'number' && Number.isFinite(value)) return String(value);
  return typeof value === 'string' ? value.slice(0, length) : '';
}
