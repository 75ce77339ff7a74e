import { CloseButton } from '../../kit/IconButton';
import { Icon } from '../../visuals/icons';
import { type DeskFile, useDeskState } from '../state';
import './DeskNotes.css';

const MOST_SHOWN = 4;

/** What has just been copied, sent or refused. Over a picture each of them goes by itself. */
export function DeskNotes() {
  const files = useDeskState((desk) => desk.files);
  const news = useDeskState((desk) => desk.news);
  // They leave one after the other, and a list of those that wait would cover the picture.
  const [, ...waiting] = files.filter(({ isOwn, note }) => isOwn && !note);
  const others = files.filter((file) => !waiting.includes(file));
  return (
    <div className="desk-notes" role="status">
      {others.slice(-MOST_SHOWN).map((file) => (
        <FileNote key={file.id} file={file} />
      ))}
      {waiting.length > 0 && (
        <div className="desk-file moving">
          Ждут своей очереди: {waiting.length}
          <CloseButton
            title="Не посылать остальные"
            onClick={() => {
              for (const { stop } of waiting) stop?.();
            }}
          />
        </div>
      )}
      {news && <p key={news.id}>{news.text}</p>}
    </div>
  );
}

function FileNote({ file: { name, isOwn, percent, note, stop } }: { file: DeskFile }) {
  const isMoving = !note && percent < 100;
  return (
    <div className={note ? 'desk-file' : 'desk-file moving'}>
      <Icon name={isOwn ? 'arrow-up' : 'arrow-down'} size={18} />
      <b>{name}</b>
      <span>{isMoving ? `${percent} %` : note}</span>
      {isMoving && stop && <CloseButton title="Не посылать" onClick={stop} />}
      {isMoving && <progress max={100} value={percent} />}
    </div>
  );
}
