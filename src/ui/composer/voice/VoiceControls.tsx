import { useCallback, useEffect, useRef, useState } from 'react';
import type { BareJid } from '../../../common/jid';
import { formatClock } from '../../../kit/format-clock';
import { IconButton } from '../../../kit/IconButton';
import { useEscape } from '../../../kit/overlay';
import { hapticHeavy } from '../../../platform/haptics';
import { Icon } from '../../../visuals/icons';
import { returnToComposer } from '../../parts/focus';
import { useVoice } from './recorder';
import { type Hold, VoiceButton } from './VoiceButton';
import { VoiceLevel } from './VoiceLevel';
import './VoiceControls.css';

/** The words follow the pointer only so far. */
const FARTHEST_PX = 70;
const TICK_MS = 200;

const HINTS = {
  send: '← отмена · ↑ замок',
  cancel: '← отпустите – отмена',
  lock: '↑ отпустите – замок',
};

/** The composer's microphone, and what takes the place of the text while it is open. */
export function VoiceControls({ to }: { to: BareJid }) {
  const isRecording = useVoice(({ take }) => take !== null);
  const boxRef = useRef<HTMLDivElement>(null);
  const [aim, setAim] = useState<Hold['aim']>('send');
  useEffect(() => () => void useVoice.getState().keep(), []);

  // Neither the pointer nor the level draws anything anew but what follows them.
  function follow(hold: Hold): void {
    setAim(hold.aim);
    setLength('--left', hold.leftPx);
    setLength('--up', hold.upPx);
  }
  function setLength(name: string, px: number): void {
    const length = Math.min(FARTHEST_PX, Math.max(0, px));
    boxRef.current?.style.setProperty(name, `${length}px`);
  }
  const showLevel = useCallback((level: number) => {
    boxRef.current?.style.setProperty('--level', level.toFixed(2));
  }, []);

  return (
    <div ref={boxRef} className="voice-controls">
      {isRecording && <VoiceBar aim={aim} onLevel={showLevel} />}
      <VoiceButton to={to} onHold={follow} />
    </div>
  );
}

interface VoiceBarProps {
  aim: Hold['aim'];
  onLevel: (level: number) => void;
}

function VoiceBar({ aim, onLevel }: VoiceBarProps) {
  const running = useVoice(({ take }) => take?.running);
  const isLocked = useVoice(({ take }) => take?.isLocked ?? false);
  const isBroken = useVoice(({ take }) => take?.isBroken ?? false);
  // Nobody loses what was said by a key that also closes whatever is open.
  useEscape(() => {
    void useVoice.getState().keep();
    returnToComposer();
  });

  function cancel(): void {
    useVoice.getState().drop();
    hapticHeavy();
    returnToComposer();
  }

  const hint = isLocked ? 'замок: руки свободны' : HINTS[aim];
  return (
    <fieldset className="voice-bar" aria-label="Запись голосового">
      <span className="voice-time-dot" />
      <VoiceClock sinceMs={running?.sinceMs} isRunning={!isBroken} />
      {running ? <VoiceLevel stream={running.stream} onLevel={onLevel} /> : <i />}
      <span className="voice-hint" data-aim={isLocked ? 'locked' : aim}>
        {isBroken ? 'микрофон отключился' : hint}
      </span>
      <IconButton className="voice-cancel" title="Отменить" icon="close" onClick={cancel} />
      {!isLocked && (
        <span className="voice-lock" data-aim={aim} aria-hidden>
          <Icon name="lock" size={18} />
          <Icon name="arrow-up" size={14} />
        </span>
      )}
    </fieldset>
  );
}

function VoiceClock({ sinceMs, isRunning }: { sinceMs?: number; isRunning: boolean }) {
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    if (sinceMs === undefined || !isRunning) return;
    const tick = () => setSeconds(Math.floor((performance.now() - sinceMs) / 1000));
    const timer = setInterval(tick, TICK_MS);
    return () => clearInterval(timer);
  }, [sinceMs, isRunning]);
  return <time className="voice-clock">{formatClock(seconds)}</time>;
}
