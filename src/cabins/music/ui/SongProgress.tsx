import { useEffect, useRef, useState } from 'react';
import { formatClock } from '../../../kit/format-clock';
import { Range } from '../../../kit/Range';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import type { MusicTrack } from '../state';
import { useMusic } from '../store';
import { usePosition } from './present-song';

/** The leader takes no two commands of one person within less. */
const COMMAND_GAP_MS = 450;
/** Until then the news of the jump has come, or it was refused. */
const ANSWERED_MS = 2500;
const STEP_MS = 1000;

/** Where the song is. It moves by its own clock, and nothing else is drawn anew for that. */
export function SongProgress({ track: { durationMs } }: { track: MusicTrack }) {
  const position = usePosition();
  const canSeek = useMusic(({ isLed }) => isLed) && durationMs > 0;
  const { wanted, want, seek } = useSeeking();
  const shown = Math.min(wanted ?? position, durationMs || Number.POSITIVE_INFINITY);
  return (
    <div className="song-progress">
      <Range
        aria-label="Позиция"
        aria-valuetext={formatClock(shown / 1000)}
        max={durationMs || 1}
        step={STEP_MS}
        value={durationMs ? shown : 0}
        disabled={!canSeek}
        onChange={(event) => want(event.target.valueAsNumber)}
        onRelease={seek}
      />
      <span>{formatClock(shown / 1000)}</span>
      <small role="status">
        <SongStatus />
      </small>
      <span>{formatClock(durationMs / 1000)}</span>
    </div>
  );
}

/** The cabin jumps when the user lets go of the slider, which stays there until it has. */
function useSeeking() {
  const [wanted, setWanted] = useState<number | null>(null);
  const timers = useRef({ lastAt: 0, send: 0, forget: 0 });
  useEffect(
    () => () => {
      clearTimeout(timers.current.send);
      clearTimeout(timers.current.forget);
    },
    [],
  );

  function seek(positionMs: number) {
    const now = timers.current;
    clearTimeout(now.send);
    clearTimeout(now.forget);
    now.send = window.setTimeout(
      () => {
        now.lastAt = performance.now();
        void attempt(() => musicRoomManager.music?.seek(positionMs));
      },
      now.lastAt + COMMAND_GAP_MS - performance.now(),
    );
    now.forget = window.setTimeout(() => setWanted(null), ANSWERED_MS);
  }

  return {
    wanted,
    want(positionMs: number) {
      clearTimeout(timers.current.forget);
      setWanted(positionMs);
    },
    seek,
  };
}

function SongStatus() {
  return useMusic(({ state, clock, isLeader, isLed, song }) => {
    if (state?.paused) return 'пауза';
    if (isLed && !isLeader && !clock) return 'сверяем часы…';
    if (song?.at === 'failed' && song.text) return 'файл не скачался';
    if (song?.at === 'unasked') return '';
    if (song?.at !== 'loaded') return 'загрузка…';
    return clock ? `в такт ±${Math.max(1, Math.round(clock.roundTripMs / 2))} мс` : '';
  });
}
