import { CloseButton } from '../../../kit/IconButton';
import { Icon } from '../../../visuals/icons';
import { musicRoomManager } from '../../session/manager';
import { type TrackUpload, useMusic } from '../store';
import './Uploads.css';

const PHASES: Record<Exclude<TrackUpload['phase'], 'error'>, string> = {
  decode: 'разбираем',
  upload: 'отправляем на сервер',
  sent: 'ставим в очередь',
  done: 'готово',
};

/** Songs on their way into the queue, the newest first: there something happens. */
export function Uploads() {
  const uploads = useMusic((music) => music.uploads);
  if (uploads.length === 0) return null;
  return (
    <ul className="tunora-uploads" aria-label="Добавляем">
      {uploads.toReversed().map(({ id, name, phase, error }) => (
        <li key={id} className={phase}>
          <Icon
            name={phase === 'error' ? 'warning' : phase === 'done' ? 'check' : 'arrow-up'}
            size={16}
          />
          <b>{name}</b>
          <small>{phase === 'error' ? error : PHASES[phase]}</small>
          {phase === 'error' && (
            <CloseButton
              title={`Убрать из списка: ${name}`}
              onClick={() => musicRoomManager.music?.dismissUpload(id)}
            />
          )}
        </li>
      ))}
    </ul>
  );
}
