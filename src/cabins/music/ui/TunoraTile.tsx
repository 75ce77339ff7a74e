import { Icon } from '../../../visuals/icons';
import { useSpeakers } from '../../session/state';
import { SpeakingBars } from '../../ui/SpeakingBars';
import { TUNORA_NAME } from '../../voice/mixer';
import { usePlayingLabel } from './present-song';
import './TunoraTile.css';

/** The music sits among the people while it plays. */
export function TunoraTile({ onClick }: { onClick: () => void }) {
  const playing = usePlayingLabel();
  const isHeard = useSpeakers(({ nicks }) => nicks.has(TUNORA_NAME));
  if (!playing) return null;
  return (
    <li className={isHeard ? 'speaking' : undefined}>
      <button type="button" className="cabin-tile" title="Tunora: плеер" onClick={onClick}>
        <span className="tunora-face">
          <Icon name="orv-dj" size={26} />
          {isHeard && <SpeakingBars />}
        </span>
        <span className="cabin-name">
          <b>Tunora</b>
          <small>{playing}</small>
        </span>
      </button>
    </li>
  );
}
