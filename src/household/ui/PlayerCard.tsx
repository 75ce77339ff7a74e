/*
 * Shows the shared player: what plays, who leads it, and the controls of the leader. Playback is
 * read from the rooms state and changed through commands whose outcome goes to report. The
 * position is computed from the clock at render time, so TrackProgress redraws on a ticker while
 * the track runs. Pausing, stopping, seeking and adding files are open only while isDj() holds.
 * During an open quiz round the title and the words are hidden, as either would give the answer
 * away.
 */
import { useState } from 'react';
import { ownValue } from '../../common/record';
import { Button } from '../../kit/Button';
import { Range } from '../../kit/Range';
import { Icon } from '../../visuals/icons';
import { isDj, playbackPositionMs, startDelayMs } from '../clock';
import { claimDj, enqueueRoomFile, releaseDj, seekTo, stopPlayback, togglePause } from '../dj';
import { formatDuration, formatSeconds } from '../format';
import { lyricIndexAt } from '../lyrics';
import type { ChannelKind, LyricLine, RoomsTrack } from '../types';
import { Card } from './Card';
import { CinemaHost } from './CinemaHost';
import { FileButton } from './FileButton';
import { QuizPanel } from './QuizPanel';
import { report } from './report';
import { SleepTimerPanel } from './SleepTimerPanel';
import { TrackQueue } from './TrackQueue';
import { useRooms, useTicker } from './use-rooms';
import '../../cabins/music/ui/NowPlaying.css';
import '../../cabins/music/ui/Record.css';
import './PlayerCard.css';

/**
 * Bounds how far the shown time and the karaoke line can lag behind the clock: about a quarter of
 * a second.
 */
const LOOK_MS = 250;

/** What the cabin hears or sees together. */
export function PlayerCard({ kind }: { kind: ChannelKind }) {
  const { playback, queue, quiz, available } = useRooms('playback', 'queue', 'quiz', 'available');
  // Undefined both when no track is chosen and when the chosen id is not in the queue. The pause
  // and stop buttons and the progress are then left out.
  const track = queue.find(({ id }) => id === playback.trackId);
  // Strictly null means that a round is still open. Without a quiz this compares undefined, and
  // after the round an object, so in both cases the name is shown. A looser check for a falsy
  // value would hide it when there is no quiz.
  const isRiddle = quiz?.result === null;
  // Being in the queue is not enough, the file has to be available here too. Until then a video is
  // shown with the record like a sound track.
  const isFilm = track?.kind === 'video' && available.includes(track.id);
  const isWatch = kind === 'watch';
  return (
    <Card
      title={isRiddle ? 'Что это за трек?' : (track?.name ?? 'Очередь пуста')}
      className="rooms-player"
    >
      {isFilm && <CinemaHost title={track.name} />}
      <div className="rooms-now">
        {!isFilm && (
          <div className={track && !playback.paused ? 'record playing' : 'record'} aria-hidden>
            <div>
              <Icon name="music" size={40} />
            </div>
          </div>
        )}
        <div>
          <Leader />
          {track && <TrackProgress track={track} isRiddle={isRiddle} />}
          {isDj() && (
            <div className="rooms-buttons">
              {track && (
                <>
                  <Button
                    kind="primary"
                    icon={playback.paused ? 'play' : 'pause'}
                    onClick={() => void report(togglePause())}
                  >
                    {playback.paused ? 'Продолжить' : 'Пауза'}
                  </Button>
                  <Button icon="stop" onClick={() => void report(stopPlayback())}>
                    Стоп
                  </Button>
                </>
              )}
              <FileButton
                icon="plus"
                label="Файл для очереди"
                accept={isWatch ? 'audio/*,video/*' : 'audio/*'}
                onFile={(file) => report(enqueueRoomFile(file), `«${file.name}» в очереди.`)}
              >
                {isWatch ? 'Добавить аудио или видео' : 'Добавить аудиофайл'}
              </FileButton>
            </div>
          )}
          <QuizPanel />
          <SleepTimerPanel />
        </div>
      </div>
      <TrackQueue />
      <p className="rooms-note">
        {isWatch
          ? 'Аудио до 40 МБ, видео до 300 МБ – файл копируется всем в каюте.'
          : 'Файл до 40 МБ.'}{' '}
        Ссылки из сервисов звука не дают – их можно только предложить ниже.
      </p>
    </Card>
  );
}

/** Who leads the player, and the way to lead it. */
function Leader() {
  const { playback, participants, djLost, clock } = useRooms(
    'playback',
    'participants',
    'djLost',
    'clock',
  );
  const { djId } = playback;
  // The holder of the sign may be missing from the participants. No leader with a djId set
  // therefore reads as being outside the cabin, and only without a djId as nobody leading.
  const leader = participants.find(({ peerId }) => peerId === djId);
  // A lost leader counts as none: the button to take the sign comes back although djId is still
  // set. The line about the clock is for those who follow, so it needs a leader who is not the
  // user.
  const isLed = djId !== null && !djLost;
  return (
    <div className="rooms-leader">
      <p>
        {leader && `Орванта: ${leader.name}${leader.self ? ' (вы)' : ''}`}
        {!leader &&
          (djId ? 'Орванта вне каюты.' : 'Орванты нет. Возьмите знак, чтобы вести плеер.')}
        {isLed && !isDj() && (
          <small>
            {clock ? `часы сверены, RTT ${Math.round(clock.rtt)} мс` : 'часы сверяются…'}
          </small>
        )}
      </p>
      {isDj() && <Button onClick={() => void report(releaseDj())}>Снять знак</Button>}
      {!isLed && (
        <Button
          kind="primary"
          icon="orv-dj"
          onClick={() => void report(claimDj(), 'Вы орванта каюты.')}
        >
          Стать орвантой
        </Button>
      )}
    </div>
  );
}

interface TrackProgressProps {
  track: RoomsTrack;
  /** Its words would give it away. */
  isRiddle: boolean;
}

/** Where the track is, the same for all. */
function TrackProgress({ track: { id, durationMs }, isRiddle }: TrackProgressProps) {
  const { available, lyrics, playback } = useRooms('available', 'lyrics', 'playback');
  // The position stands still while paused, so no redraws are needed then; a change of playback
  // redraws this anyway and starts the ticker again.
  useTicker(!playback.paused, LOOK_MS);
  /** Where the slider is held; the cabin jumps when the user lets go. */
  const [wanted, setWanted] = useState<number | null>(null);
  const position = playbackPositionMs();
  // While the slider is held, it and the time beside it follow the user, and the karaoke keeps to
  // the real position. The operator has to be ??, because a wanted 0, the very start, would be
  // skipped by ||.
  const shown = wanted ?? position;
  // Above zero while a common start still lies ahead; the countdown line is drawn only then.
  const delay = startDelayMs();
  const lines = ownValue(lyrics, id);
  return (
    <>
      <div className="song-progress">
        <Range
          aria-label="Позиция трека"
          aria-valuetext={formatDuration(shown)}
          max={Math.max(1, durationMs)}
          step={500}
          value={Math.min(shown, durationMs)}
          disabled={!isDj()}
          onChange={({ target }) => setWanted(target.valueAsNumber)}
          onRelease={(positionMs) => {
            // Cleared without waiting for the seek, so the slider goes back to following the clock
            // at once. A value left here would hold it in place while the track plays on.
            setWanted(null);
            void report(seekTo(positionMs));
          }}
        />
        <span>{formatDuration(shown)}</span>
        <small />
        <span>{formatDuration(durationMs)}</span>
      </div>
      {delay > 0 && <p role="status">Старт через {formatSeconds(delay)} – одновременно у всех</p>}
      {!available.includes(id) && <p role="status">Файл ещё копируется из окна орванты…</p>}
      {lines && !isRiddle && <KaraokeView lines={lines} positionMs={position} />}
    </>
  );
}

interface KaraokeViewProps {
  lines: readonly LyricLine[];
  positionMs: number;
}

/** The line that is sung, and the next one. */
function KaraokeView({ lines, positionMs }: KaraokeViewProps) {
  // At index -1 there is no line, so the note sign stands in, and index + 1 = 0 shows the first
  // line as the next one. A line with empty text gets the sign too, thanks to ||. After the last
  // line the second row is empty.
  const index = lyricIndexAt(lines, positionMs);
  return (
    <section className="rooms-karaoke" aria-label="Караоке">
      <b>{lines[index]?.text || '♪'}</b>
      <small>{lines[index + 1]?.text}</small>
    </section>
  );
}
