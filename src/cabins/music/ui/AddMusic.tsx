/*
 * Draws the row of buttons that bring music in, and picks them by two role flags of the music
 * store. Choosing files needs a led cabin. The link button looks different for the leader and for
 * the others but calls the same handler, and the last button is drawn whatever the flags say.
 */
import { Button } from '../../../kit/Button';
import { IconButton } from '../../../kit/IconButton';
import { useMusic } from '../store';
import { askToOpenForAll, askTrackLink, chooseSongs } from './add-songs';

const HOW_EXACT = 'Яндекс Музыка: примерно, 1–3 с, у каждого свой Плюс.';

export function AddMusic() {
  const isLeader = useMusic((music) => music.isLeader);
  const isLed = useMusic((music) => music.isLed);
  return (
    <div className="tunora-add">
      {isLed && (
        <Button
          icon="plus"
          title="Файлы mp3 с устройства"
          aria-label="+ трек"
          onClick={chooseSongs}
        >
          трек
        </Button>
      )}
      {isLeader && <IconButton icon="link" title="Трек по ссылке" onClick={askTrackLink} />}
      {isLed && !isLeader && (
        <Button icon="link" onClick={askTrackLink}>
          Предложить трек
        </Button>
      )}
      <Button icon="globe" title={HOW_EXACT} onClick={askToOpenForAll}>
        Открыть у всех
      </Button>
    </div>
  );
}
