/*
 * Lists the tracks in playing order with their length and size, and marks the one that plays. Only
 * the DJ gets buttons, which play or remove a track or attach lyrics to it, each through report.
 * Every row reads the playback, the files at hand and the lyrics from the store itself.
 */
import { ownValue } from '../../common/record';
import { IconButton } from '../../kit/IconButton';
import { isDj } from '../clock';
import { playTrack, removeTrack } from '../dj';
import { formatDuration } from '../format';
import { attachLyrics } from '../lyrics';
import type { RoomsTrack } from '../types';
import { FileButton } from './FileButton';
import { report } from './report';
import { useRooms } from './use-rooms';
import './TrackQueue.css';

/**
 * Turns bytes into the size shown: 1,572,864 / 1,048,576 gives "1.5 МБ".
 */
const MIB = 1024 ** 2;

/** What comes one after the other, hidden while people guess. */
export function TrackQueue() {
  const { queue, quiz } = useRooms('queue', 'quiz');
  if (queue.length === 0) return null;
  // A null result means that the round is still on. The strict comparison matters: without a quiz
  // the expression is undefined, and the queue must stay visible then.
  if (quiz?.result === null) return <p>Очередь скрыта до конца раунда.</p>;
  return (
    <ol className="rooms-queue" aria-label="Очередь">
      {queue.map((track, index) => (
        <QueuedTrack key={track.id} track={track} place={index + 1} />
      ))}
    </ol>
  );
}

function QueuedTrack({ track, place }: { track: RoomsTrack; place: number }) {
  const { id, name, durationMs, size, kind } = track;
  const { playback, available, lyrics } = useRooms('playback', 'available', 'lyrics');
  // The last entry is false once the file is at hand, and the filter below drops it, so no stray
  // separator is left behind.
  const details = [
    formatDuration(durationMs),
    `${(size / MIB).toFixed(1)} МБ`,
    !available.includes(id) && 'копируется',
  ];
  // For other tracks false becomes undefined, which makes React leave the attribute out instead of
  // writing "false".
  return (
    <li aria-current={id === playback.trackId || undefined}>
      <i>{place}</i>
      <span>
        <b title={name}>{name}</b>
        <small>{details.filter(Boolean).join(' · ')}</small>
      </span>
      {isDj() && (
        <div>
          {kind === 'audio' && (
            <FileButton
              label="Файл текста LRC"
              accept=".lrc,text/plain"
              onFile={(file) => report(attachLyrics(id, file), 'Текст для караоке у всех в каюте.')}
            >
              {ownValue(lyrics, id) ? 'Текст ✓' : 'Текст (LRC)'}
            </FileButton>
          )}
          <IconButton
            icon="play"
            title="Играть"
            aria-label={`Играть ${name}`}
            onClick={() => void report(playTrack(id))}
          />
          <IconButton
            icon="trash"
            title="Убрать"
            aria-label={`Убрать ${name}`}
            onClick={() => void report(removeTrack(id))}
          />
        </div>
      )}
    </li>
  );
}
