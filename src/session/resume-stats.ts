import { appLog } from '../platform/log';

/** How the sessions since the start of the application came about. */
interface SessionResumeStats {
  /** Whether the last one counts its stanzas, without which none can be resumed. */
  enabled: boolean;
  connects: number;
  resumed: number;
  freshBinds: number;
  lastKind: 'fresh' | 'resumed' | 'unknown';
}

const stats: SessionResumeStats = {
  enabled: false,
  connects: 0,
  resumed: 0,
  freshBinds: 0,
  lastKind: 'unknown',
};
let previousId = '';

export function noteSessionUp({ enabled, id }: { enabled: boolean; id: string }): void {
  const isResumed = id !== '' && id === previousId;
  stats.enabled = enabled;
  stats.connects += 1;
  stats.lastKind = enabled ? (isResumed ? 'resumed' : 'fresh') : 'unknown';
  if (stats.lastKind === 'resumed') stats.resumed += 1;
  if (stats.lastKind === 'fresh') stats.freshBinds += 1;
  if (id) previousId = id;
  appLog.info('xmpp', 'сессия поднята', {
    возобновление: enabled ? 'включено' : 'недоступно',
    как: stats.lastKind,
    всегоПодъёмов: stats.connects,
    возобновлено: stats.resumed,
    полныхВходов: stats.freshBinds,
  });
}

export function getSessionResumeStats(): SessionResumeStats {
  return { ...stats };
}
