import { useCallback } from 'react';
import { chatName } from '../../chats/chat-name';
import { useSession } from '../../chats/store';
import { useStoredLevel } from '../../visuals/avatar';
import type { CallSession } from '../types';
import { CallStage } from './stage/CallStage';
import { CompanionStage } from './stage/CompanionStage';
import type { CallVisual } from './stage/call-visual';
import type { CallScene } from './stage/scenes';
import './CallFigure.css';

interface CallFigureProps extends CallVisual {
  session: CallSession;
  scene: CallScene;
  /** Beside a name, where pictures have taken its place. */
  small?: boolean;
  isFanOpen: boolean;
  onTap: () => void;
}

/** What the call looks like without pictures. A press on it opens the fan of functions. */
export function CallFigure({
  session,
  scene,
  small,
  isFanOpen,
  onTap,
  ...visual
}: CallFigureProps) {
  const { readLevel, readMyLevel } = visual;
  const title = isFanOpen ? 'Скрыть функции звонка' : 'Функции звонка';
  return (
    <div className={small ? 'call-figure small' : 'call-figure'}>
      {scene === 'saturn' && !small ? (
        <Companions session={session} {...visual} />
      ) : (
        <CallStage scene={scene} readLevel={readLevel} readMyLevel={readMyLevel} small={small} />
      )}
      <button
        type="button"
        title={title}
        aria-label={title}
        aria-expanded={isFanOpen}
        disabled={session.state === 'ended'}
        onClick={onTap}
      />
    </div>
  );
}

function Companions({
  session: { peerJid, isMuted },
  readLevel,
  readMyLevel,
}: Pick<CallFigureProps, 'session' | 'readLevel' | 'readMyLevel'>) {
  const account = useSession((session) => session.jid);
  const people = [
    { id: 'me', name: 'Вы', muted: isMuted, level: useStoredLevel(account ?? undefined) },
    { id: 'peer', name: chatName(peerJid), level: useStoredLevel(peerJid) },
  ];
  const readLevels = useCallback(
    () => ({ me: readMyLevel(), peer: readLevel() }),
    [readLevel, readMyLevel],
  );
  return <CompanionStage people={people} readLevels={readLevels} />;
}
