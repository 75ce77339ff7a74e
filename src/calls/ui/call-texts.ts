import type { CallSession } from '../types';
import type { CallScene } from './stage/scenes';

const STATES = {
  proposing: 'Вызов…',
  ringing: 'Звонок…',
  connecting: 'Соединение…',
  active: 'На линии',
  failed: 'Ошибка',
  ended: 'Разговор окончен',
} satisfies Record<CallSession['state'], string>;

const SCENES: Partial<Record<CallScene, string>> = {
  ripple: 'Восстанавливаем связь…',
  nebula: 'На линии · связь слабая',
};

export function isRingingHere({ direction, state }: CallSession): boolean {
  return direction === 'incoming' && state === 'ringing';
}

export function incomingLine({ media }: CallSession): string {
  return media.includes('video') ? 'Входящий видеозвонок' : 'Входящий звонок';
}

/** How the call stands, in one line. */
export function callLine(session: CallSession, scene: CallScene, hasVideo: boolean): string {
  const { state, error } = session;
  if (isRingingHere(session)) return incomingLine(session);
  // Nobody has talked when there is a reason.
  if (state === 'ended' && error) return error;
  const text = SCENES[scene] ?? STATES[state];
  return `${hasVideo ? 'Видеозвонок' : 'Звонок'} · ${text}${error ? ` – ${error}` : ''}`;
}
