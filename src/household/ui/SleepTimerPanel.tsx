/*
 * Tells when the music will fade for the cabin and gives the DJ the buttons to set, change or end
 * that. The end time comes from sleepAtLocal, the right to act from isDj, and each button sends
 * its choice to setSleepTimer through report.
 */
import { Button } from '../../kit/Button';
import { isDj } from '../clock';
import { SLEEP_MINUTES, setSleepTimer, sleepAtLocal } from '../sleep';
import { report } from './report';
import { formatClockTime } from './texts';
import { useRooms } from './use-rooms';

/** When the music stops for all. */
export function SleepTimerPanel() {
  // Sleep and clock are named here but not read: sleepAtLocal and isDj take no arguments, so
  // naming these parts is what ties a redraw to them.
  const { playback } = useRooms('playback', 'sleep', 'clock');
  const endsAt = sleepAtLocal();
  // Listeners see the panel only while a timer runs, and then without buttons; the DJ sees it
  // either way.
  if (endsAt === null && !isDj()) return null;
  return (
    <div className="rooms-offer">
      {endsAt === null ? (
        <p className="rooms-note">Таймер сна: музыка плавно стихнет у всех.</p>
      ) : (
        <p role="status">Таймер сна: музыка плавно стихнет у всех к {formatClockTime(endsAt)}.</p>
      )}
      {isDj() && (
        <div className="rooms-buttons">
          {SLEEP_MINUTES.map((minutes) => (
            <Button
              key={minutes}
              onClick={() =>
                void report(setSleepTimer(minutes), `Музыка стихнет через ${minutes} мин.`)
              }
            >
              {minutes} мин
            </Button>
          ))}
          <Button
            disabled={playback.trackId === null}
            onClick={() => void report(setSleepTimer('track'), 'Музыка стихнет в конце трека.')}
          >
            После трека
          </Button>
          {endsAt !== null && (
            <Button onClick={() => void report(setSleepTimer(null), 'Таймер сна выключен.')}>
              Выключить таймер
            </Button>
          )}
        </div>
      )}
    </div>
  );
}
