import type { CallSession } from '../types';

const STATES = {
  proposing: 'Вызов…',
  ringing: 'Звонок…',
  connecting: 'Соединение…',
  active: 'На линии',
  failed: 'Ошибка',
  ended: 'Разговор окончен',
} satisfies Record<CallSession['state'], string>;

export function isRingingHere({ direction, state }: CallSession): boolean {
  return direction === 'incoming' && state === 'ringing';
}

interface LineOptions {
  /** The two have talked already. */
  wasActive: boolean;
  hasVideo?: boolean;
  isWeak?: boolean;
}

/** How the call stands, in one line. */
export function callLine(
  session: CallSession,
  { wasActive, hasVideo = false, isWeak = false }: LineOptions,
): string {
  const { state, error, media } = session;
  if (isRingingHere(session)) {
    return media.includes('video') ? 'Входящий видеозвонок' : 'Входящий звонок';
  }
  const isReturning = wasActive && state === 'connecting';
  const text = isReturning ? 'Восстанавливаем связь…' : STATES[state];
  const weak = state === 'active' && isWeak ? ' · связь слабая' : '';
  return `${hasVideo ? 'Видеозвонок' : 'Звонок'} · ${text}${weak}${error ? ` – ${error}` : ''}`;
}
