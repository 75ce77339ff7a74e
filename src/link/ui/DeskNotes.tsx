import { Icon } from '../../visuals/icons';
import { type DeskFile, useDeskState } from '../state';
import './DeskNotes.css';

const MOST_SHOWN = 4;

/** What has just been copied, sent or refused. Over a picture each of them goes by itself. */
export function DeskNotes() {
  const files = useDeskState((desk) => desk.files);
  const news = useDeskState((desk) => desk.news);
  const coming = files.filter(({ note }) => !note);
  const done = files.filter(({ note }) => note).toReversed();
  const shown = [...coming, ...done].slice(0, MOST_SHOWN);
  const hidden = coming.length - MOST_SHOWN;
  return (
    <div className="desk-notes" role="status">
      {files.map((file) => shown.includes(file) && <FileNote key={file.id} file={file} />)}
      {hidden > 0 && <p className="moving">Ждут своей очереди: {hidden}</p>}
      {news && <p key={news.id}>{news.text}</p>}
    </div>
  );
}

function FileNote({ file: { name, isOwn, percent, note } }: { file: DeskFile }) {
  const isMoving = !note && percent < 100;
  return (
    <div className={note ? 'desk-file' : 'desk-file moving'}>
      <Icon name={isOwn ? 'arrow-up' : 'arrow-down'} size={18} />
      <b>{name}</b>
      <span>{isMoving ? `${percent} %` : note}</span>
      {isMoving && <progress max={100} value={percent} />}
    </div>
  );
}
