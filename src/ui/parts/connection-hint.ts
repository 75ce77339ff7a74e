import type { ConnState } from '../../chats/types';

const HINTS: Partial<Record<ConnState, string>> = {
  reconnecting: 'Переподключение…',
  error: 'Нет связи',
};

/** What people read in place of everything that only a connection can tell; null with one. */
export function connectionHint(conn: ConnState): string | null {
  return conn === 'online' ? null : (HINTS[conn] ?? 'Соединение…');
}
