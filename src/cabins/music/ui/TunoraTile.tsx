import { Icon } from '../../../visuals/icons';
import { usePlayingLabel } from './present-song';
import './TunoraTile.css';

/** The music sits among the people while it plays. */
export function TunoraTile({ onClick }: { onClick: () => void }) {
  const playing = usePlayingLabel();
  if (!playing) return null;
  return (
    <li>
      <button type="button" className="cabin-tile" title="Tunora: плеер" onClick={onClick}>
        <span className="tunora-face">
          <Icon name="orv-dj" size={26} />
        </span>
        <span className="cabin-name">
          <b>Tunora</b>
          <small>{playing}</small>
        </span>
      </button>
    </li>
  );
}
