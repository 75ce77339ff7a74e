import { expect, it } from 'vitest';
import { bareJid } from '../../common/jid';
import type { CallSession } from '../types';
import { callLine } from './call-texts';
import { sceneForCall } from './stage/scenes';

const CALL: CallSession = {
  id: 'call',
  peerJid: bareJid('mama@household.test'),
  direction: 'outgoing',
  media: ['audio'],
  state: 'connecting',
  startedAt: 0,
};

it.each<
  [figure: string, line: string, Partial<CallSession> & { isNew?: boolean; isWeak?: boolean }]
>([
  ['tether', 'Входящий звонок', { direction: 'incoming', state: 'ringing', isNew: true }],
  ['winding', 'Звонок · Соединение…', { isNew: true }],
  ['saturn', 'Звонок · На линии', { state: 'active' }],
  ['nebula', 'Звонок · На линии · связь слабая', { state: 'active', isWeak: true }],
  ['ripple', 'Звонок · Восстанавливаем связь…', {}],
  ['ripple', 'Звонок · Восстанавливаем связь…', { state: 'active', iceState: 'disconnected' }],
  ['erosion', 'Звонок · Разговор окончен', { state: 'ended' }],
  ['dust', 'Не ответили', { state: 'ended', error: 'Не ответили' }],
])('shows "%s" and says "%s"', (figure, line, { isNew, isWeak, ...change }) => {
  const session = { ...CALL, ...change };
  const quality = isWeak ? 'poor' : 'good';
  const scene = sceneForCall({ ...session, wasActive: !isNew, quality });
  expect(scene).toBe(figure);
  expect(callLine(session, scene, false)).toBe(line);
});
